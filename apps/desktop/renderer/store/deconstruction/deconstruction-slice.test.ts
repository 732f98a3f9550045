/*
 * Drives the deconstruction slice through a whole app store over a desktop API that has just a few
 * members. Their answers are held back, so a test can let replies come late, out of order or as
 * failures. `asked` lists the requests in the order in which the store sent them, including those
 * that follow by themselves from selecting a job. The last test works with faked timers as well,
 * because pushes are gathered for `PUSH_BURST_MS` before the list is read anew.
 */
import type {
  BrimelDesktop,
  DeconJob,
  DeconJobDetail,
  DeconProgressEvent,
  DeconReportsInput,
  DeconReportsReply,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { PUSH_BURST_MS } from "../push-burst";

beforeEach(() => {
  installLocalStorage();
  // Just the two timer functions are faked: `Date.now`, which stamps `heardAt`, goes on with real
  // time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
});

function openWindow(members: Partial<BrimelDesktop> = {}) {
  const lists = answeredLater<[unknown], DeconJob[]>();
  const details = answeredLater<[{ jobId: string }], DeconJobDetail | null>();
  const reports = answeredLater<[DeconReportsInput], DeconReportsReply>();
  const store = createAppStore({
    deconList: lists.request,
    deconGet: details.request,
    deconReports: reports.request,
    ...members,
  } as unknown as BrimelDesktop);
  // `handleDeconProgress` drops what it hears while another page is active, so the progress test
  // would see nothing without this.
  store.setState({ activePage: "decon" });
  return { state: store.getState, lists, details, reports };
}

const detail = (jobId: string, status?: DeconJob["status"]) => ({ job: { jobId, status } }) as DeconJobDetail;
const report = (contentMd: string) =>
  ({ fresh: true, list: [], report: { contentMd } }) as unknown as DeconReportsReply;
const progress = (status: DeconProgressEvent["status"], note?: string): DeconProgressEvent => ({
  jobId: "a",
  status,
  pass: null,
  note,
});

it("shows the selected job, however often the author changes between two", async () => {
  const { state, details } = openWindow();
  state().selectDeconJob("a");
  await details.asked[0]?.answer(detail("a"));
  state().selectDeconJob("b");
  expect(state().deconDetail).toEqual(detail("a"));
  // The detail of "a" is still in the store, but that of "b" is on its way, so "a" is asked for
  // anew. This is request 2, and the late answer to request 1 must not replace its result.
  state().selectDeconJob("a");
  await details.asked[2]?.answer(detail("a"));
  await details.asked[1]?.answer(detail("b"));
  expect(state()).toMatchObject({ deconDetail: detail("a"), deconDetailLoading: false });

  state().selectDeconJob("b");
  state().selectDeconJob(null);
  // Request 3 is answered after the selection was cleared, so its detail must not come back.
  await details.asked[3]?.answer(detail("b"));
  expect(state()).toMatchObject({ deconDetail: null, deconDetailLoading: false });
});

it("learns from a job that is read how it stands, and whether it is still there", async () => {
  const { state, lists, details } = openWindow();
  void state().loadDeconJobs();
  await lists.asked[0]?.answer([detail("a", "done").job, detail("b", "done").job]);
  state().selectDeconJob("b");
  await details.asked[0]?.answer(detail("b", "stale"));
  expect(state().deconJobs.map(({ status }) => status)).toEqual(["done", "stale"]);

  // A null answer means that the job is gone: the selection goes too, not just the detail.
  void state().loadDeconJobDetail("b", true);
  await details.asked[1]?.answer(null);
  expect(state()).toMatchObject({ deconSelectedJobId: null, deconDetail: null, deconDetailLoading: false });
});

it("never shows one job's report for another's of the same kind and unit", async () => {
  const { state, reports } = openWindow();
  // Selecting a job also asks for its list of reports, without a `kind`. The check for one picks
  // out the request for the report itself.
  const ofJob = (jobId: string) => reports.asked.find(({ args: [input] }) => input.jobId === jobId && input.kind);
  state().selectDeconJob("a");
  void state().fetchDeconReport("a", "book_reading", "all");
  state().selectDeconJob("b");
  void state().fetchDeconReport("b", "book_reading", "all");
  await ofJob("b")?.answer(report("乙"));
  await ofJob("a")?.answer(report("甲"));
  expect(state()).toMatchObject({ deconReportContent: { contentMd: "乙" }, deconReportContentLoading: false });

  // The expectation is attached before the request fails, so the rejection finds a handler when it
  // comes.
  const failing = expect(state().fetchDeconReport("b", "style_report", "all")).rejects.toThrow("gone");
  await reports.asked.at(-1)?.fail("gone");
  await failing;
  expect(state()).toMatchObject({ deconReportContent: null, deconReportContentLoading: false });
});

it("keeps why a job waits until its review is approved, and refreshes once for a burst", async () => {
  const approve = vi.fn(async () => ({ ok: true }));
  const start = vi.fn();
  const { state, lists } = openWindow({ deconApproveReview: approve, deconStart: start } as never);
  state().handleDeconProgress(progress("running"));
  vi.advanceTimersByTime(PUSH_BURST_MS);
  // A running event is noted in `deconProgress` but starts no burst.
  expect(lists.asked).toHaveLength(0);

  state().handleDeconProgress(progress("paused", "待人工确认"));
  // "done" without a note leaves no entry for "b", yet it joins the burst that "a" has begun: two
  // events, one reading of the list.
  state().handleDeconProgress({ ...progress("done"), jobId: "b" });
  expect(state().deconProgress).toMatchObject({ a: { note: "待人工确认" } });
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect(lists.asked).toHaveLength(1);

  await state().approveDeconReview("a", "canon");
  expect(state().deconProgress).toEqual({});
  expect(start).not.toHaveBeenCalled();
  approve.mockRejectedValue(new Error("offline"));
  expect(await state().approveDeconReview("a", "canon")).toEqual({
    ok: false,
    error: "operation-failed",
    message: "offline",
  });
});

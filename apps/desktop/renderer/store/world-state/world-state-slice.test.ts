/*
 * Drives the world panel's state through a whole store. Requests stay open until a test answers or
 * fails them, by their place in `asked`, so answers can arrive in any order. Switching projects
 * takes two steps, as in `open`: the new project is set, then the project resets run. Only the two
 * timer functions are faked, which lets a test decide when a burst of changes ends.
 */
import type { BrimelDesktop, WorldChangedEvent, WorldOverview, WorldSliceDetail } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { runProjectResets } from "../project-reset";
import { PUSH_BURST_MS } from "../push-burst";

const overviews = answeredLater<[{ projectId: string }], WorldOverview>();
const slices = answeredLater<[{ projectId: string; t: number }], WorldSliceDetail>();

beforeEach(() => {
  installLocalStorage();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Both lists outlive a test; emptied, they let each test count its requests from 0.
  overviews.asked.length = 0;
  slices.asked.length = 0;
});
afterEach(() => {
  vi.useRealTimers();
});

function openWindow() {
  const store = createAppStore({
    listAgentSessions: async () => ({ sessions: [] }),
    worldOverview: overviews.request,
    worldSliceDetail: slices.request,
  } as unknown as BrimelDesktop);
  const open = (projectId: string) => {
    store.setState({ currentProject: { path: `/书/${projectId}`, name: projectId, type: "novel", projectId } });
    runProjectResets();
  };
  open("1");
  // Change events are ignored unless this panel is the active one.
  store.setState({ activeSidebarPanel: "world" });
  return { state: store.getState, open };
}

/**
 * The total serves to tell one answer from another.
 */
const overview = (patchTotal: number): WorldOverview => ({ subjects: [], anchors: [], patchTotal, latestT: null });
const slice = (t: number) => ({ anchor: { t }, groups: [] }) as unknown as WorldSliceDetail;
const written = (sliceT: number, projectId = "1"): WorldChangedEvent => ({ projectId, kind: "slice-written", sliceT });

it("comes up in the view in which each project was left, whatever of it is junk", () => {
  // Each field is judged by itself: 3.5 is no slice, "no" is no switch, but the `false` beside it
  // is kept. Without a valid slice the view falls back to the overview.
  const stored = { view: "slice", viewT: 3.5, selectedSubjectId: "", axisOn: { physical: "no", cognitive: false } };
  localStorage.setItem("world_view_state:/书/1", JSON.stringify(stored));
  const { state, open } = openWindow();
  state().hydrateWorldViewState();
  expect(state().worldView).toMatchObject({ view: "overview", viewT: null, selectedSubjectId: null });
  expect(state().worldView.axisOn).toMatchObject({ physical: true, cognitive: false, factional: true });

  state().goWorldSlice(7);
  // Must follow `goWorldSlice`, which clears `asOfT`. Going to the overview then keeps both
  // numbers for the way back.
  state().setWorldAsOf(3);
  state().goWorldOverview();
  open("2");
  state().hydrateWorldViewState();
  expect(state().worldView.viewT).toBeNull();
  open("1");
  state().hydrateWorldViewState();
  expect(state().worldView).toMatchObject({ view: "overview", viewT: 7, asOfT: 3, axisOn: { cognitive: false } });
});

it("shows the newest answer of the open project, and keeps it through a failure", async () => {
  const { state, open } = openWindow();
  void state().loadWorldOverview();
  void state().loadWorldOverview();
  void state().loadWorldOverview(true);
  // The second call joins the first request; the forced third one asks anew.
  expect(overviews.asked).toHaveLength(2);
  // The newer request is answered first, so the older answer comes too late and must not replace
  // the total of 2.
  await overviews.asked[1]?.answer(overview(2));
  await overviews.asked[0]?.answer(overview(1));
  expect(state()).toMatchObject({ worldOverview: { patchTotal: 2 }, worldOverviewLoading: false });

  void state().loadWorldOverview(true);
  await overviews.asked[2]?.fail("locked");
  expect(state()).toMatchObject({ worldOverview: { patchTotal: 2 }, worldOverviewError: "locked" });

  void state().loadWorldOverview(true);
  // The reset gives up the request of project 1, and its answer must not show up in project 2.
  open("2");
  await overviews.asked[3]?.answer(overview(3));
  expect(state()).toMatchObject({ worldOverview: null, worldOverviewLoading: false });
});

it("stays with the slice to which the author went back while another was on its way", async () => {
  const { state } = openWindow();
  void state().loadWorldSliceDetail(4);
  await slices.asked[0]?.answer(slice(4));
  void state().loadWorldSliceDetail(5);
  // Slice 4 is still held, yet it is asked for again, since that is what makes the pending slice 5
  // outdated.
  void state().loadWorldSliceDetail(4);
  await slices.asked[2]?.answer(slice(4));
  await slices.asked[1]?.answer(slice(5));
  expect(state()).toMatchObject({ worldSliceDetailT: 4, worldSliceDetailLoading: false });
});

it("reloads once for a burst of changes, and of the details only what they touch", () => {
  const { state } = openWindow();
  state().goWorldSlice(5);
  // Only the 5 is the slice in view; one match among the three is enough to reload it.
  for (const t of [4, 5, 9]) state().handleWorldChanged(written(t));
  expect(overviews.asked).toHaveLength(0);
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect([overviews.asked.length, slices.asked.length]).toEqual([1, 1]);

  // Slice 4 is not in view, so just the overview is loaded; the event of project 2 does not count
  // at all.
  state().handleWorldChanged(written(4));
  state().handleWorldChanged(written(5, "2"));
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect([overviews.asked.length, slices.asked.length]).toEqual([2, 1]);

  // This waits for the end of its burst. The backfill reloads everything at once and drops it, so
  // the timer brings no fourth overview.
  state().handleWorldChanged(written(4));
  state().handleWorldChanged({ projectId: "1", kind: "backfill" });
  expect([overviews.asked.length, slices.asked.length]).toEqual([3, 2]);
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect(overviews.asked).toHaveLength(3);
});

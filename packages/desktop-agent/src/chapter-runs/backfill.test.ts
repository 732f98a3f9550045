/*
 * Runs the backfill through a test runtime on a project folder, with the chain and the two writing
 * tools replaced by mocks. The mocked chain hands one slice a chapter to the writer it is given,
 * which ends in the mocked slice tool; the summary tool is called once the chain has returned. The
 * tools are registered once for the file, so a test steers them by queueing results on the shared
 * mocks, and the first queued result meets the first chapter that could be read. The expected
 * values are the whole answer to the caller, with its reason texts.
 */
import { readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { scriptedChain, worldSliceOf } from "../../../../tests/support/scripted-chain";
import type { ChapterChain } from "../contracts/chapter-chain";
import type { ToolDefinition } from "../contracts/tool";
import { toolRegistry } from "../tools/tool-registry";

const writeSlice = vi.fn<ToolDefinition["execute"]>();
const writeSummary = vi.fn<ToolDefinition["execute"]>();
const tools = { write_world_events: writeSlice, materialize_chapter_summary: writeSummary };
for (const [id, execute] of Object.entries(tools)) {
  toolRegistry.register({ id, class: "read", description: id, parameters: z.object({}), execute });
}
const answer = (metadata: Record<string, unknown>, output = "") => ({ title: "", output, metadata });

/** Finds one slice in every chapter. */
const backfillWorldState = vi.fn<ChapterChain["backfillWorldState"]>(async ({ episodes }, { writeWorldEvents }) => {
  const writeErrors: { episodeId: string; sliceId: string; error: string }[] = [];
  for (const { episodeId } of episodes) {
    const events = worldSliceOf(episodeId);
    // A rejected write is noted and the loop goes on, so one bad slice costs its own chapter and
    // not those after it.
    await writeWorldEvents(events).catch(({ message: error }) =>
      writeErrors.push({ episodeId, sliceId: events.slice.id, error }),
    );
  }
  // The counts follow the chapters handed in, not the writes that succeeded. That is why a test
  // can expect two episodes written beside one write error.
  const { length: count } = episodes;
  return {
    episodesProcessed: count,
    episodesWritten: count,
    totalWrites: count,
    totalPatches: count,
    totalSubjects: 0,
    episodes: episodes.map(({ episodeId }) => ({ episodeId, writes: 1, skipped: false })),
    writeErrors,
  };
});

let agents: AgentRuntimeInTest;
beforeEach(() => {
  writeSlice.mockReset().mockResolvedValue(answer({ ok: true }));
  writeSummary.mockReset().mockResolvedValue(answer({ ok: true }));
  // Only the recorded calls are forgotten here, since the implementation above has to stay for the
  // next test.
  backfillWorldState.mockClear();
  agents = startAgentRuntime(scriptedChain([], { backfillWorldState }));
});
afterEach(() => agents.close());

const backfill = (abort?: AbortSignal) => agents.runtime.runBackfill(agents.leader.id, { abort });
/**
 * What the chain was last given, which shows the choice and order of chapters before any result is
 * made of them.
 */
const backfilled = () => backfillWorldState.mock.lastCall![0].episodes;

it("reads the first chapters, and says how many it left out", async () => {
  const { episode_outlines: outlines = [] } = makeSampleProject({ folder: agents.projectPath, chapters: 25 });
  expect(await backfill()).toEqual({
    ok: true,
    degraded: true,
    reason: "已补提取 20/25 章（单次上限 20 章），其余 5 章请在写作页逐章重新提取",
    episodesProcessed: 20,
    episodesWritten: 20,
    totalPatches: 20,
    summariesMaterialized: 20,
  });
  // The cap cuts from the end of the outline: of 25 chapters the first 20 are handed over, and the
  // other 5 appear only in the reason.
  expect(backfilled().map(({ episodeId }) => episodeId)).toEqual(outlines.slice(0, 20).map(({ id }) => id));
  // Whatever the encoding of the file.
  for (const { prose } of backfilled()) expect(prose).toMatch(/^---\norder: \d+\n---\n\n[^\ufffd]+$/);
});

it("leaves out chapters that are not the project's own, and counts what the tools could not write", async () => {
  const { novel, episode_outlines: outlines = [] } = makeSampleProject({ folder: agents.projectPath, chapters: 5 });
  const files = novel!.chapters.map(({ sections }) => sections[0]!.content_file);
  const document = join(agents.projectPath, "project.yaml");
  // Three chapters drop out in three ways: a path that leads out of the project, a link inside it
  // that points out, and a file that is gone. Only the fourth and fifth are left, hence the
  // indexes 3 and 4 below.
  writeFileSync(document, readFileSync(document, "utf8").replace(files[0]!, "../../etc/passwd"));
  rmSync(join(agents.projectPath, files[1]!));
  symlinkSync("/etc/passwd", join(agents.projectPath, files[1]!));
  rmSync(join(agents.projectPath, files[2]!));

  writeSlice.mockResolvedValueOnce(answer({ ok: false, reason: "write_failed", error: "disk full" }));
  // The first summary fails by its metadata without an error text and gets the general message;
  // the second fails by rejection and keeps its own. Neither shows in the reason, which speaks of
  // the slice alone.
  writeSummary.mockResolvedValueOnce(answer({ ok: false })).mockRejectedValueOnce(new Error("no database"));
  expect(await backfill()).toEqual({
    ok: false,
    degraded: true,
    reason: "1 write errors (see logs)",
    episodesProcessed: 2,
    episodesWritten: 2,
    totalPatches: 2,
    summariesMaterialized: 0,
    summaryFailed: [
      { episodeId: outlines[3]!.id, error: "materialize failed (no error surfaced)" },
      { episodeId: outlines[4]!.id, error: "no database" },
    ],
  });
});

it("never passes for whole when it was stopped", async () => {
  makeSampleProject({ folder: agents.projectPath, chapters: 3 });
  const stop = new AbortController();
  // The stop comes during the first write, yet the mocked chain finishes all three chapters. The
  // answer must still be a failure, though the counts look complete.
  writeSlice.mockImplementationOnce(async () => {
    stop.abort();
    return answer({ ok: true });
  });
  expect(await backfill(stop.signal)).toMatchObject({
    ok: false,
    degraded: true,
    reason: "已中断（abort）",
    episodesWritten: 3,
  });
});

// The third document can be read as a project, but its outline has nothing besides an id, so the
// run gets as far as choosing chapters and finds none.
it.each([
  ["a damaged document", "novel: [", "project.yaml 格式损坏"],
  ["a document without fields", "- 第一章", "project.yaml 内容无效"],
  [
    "one damaged outline",
    "\ufeffepisode_outlines: [{ id: ep-1 }]",
    "项目无可补提取的旧章正文（无 episode / 无 chapter / 无 prose 文件）",
  ],
])("says why there is nothing to read: %s", async (_case, text, reason) => {
  writeFileSync(join(agents.projectPath, "project.yaml"), text);
  expect(await backfill()).toEqual({ ok: false, reason });
});

it("names what failed", async () => {
  expect(await backfill()).toEqual({ ok: false, reason: "project.yaml 不可读" });
  makeSampleProject({ folder: agents.projectPath, chapters: 1 });
  // The mock itself supplies a result with zero counts; without episodes it never touches the
  // writer, so an empty object will do. One written episode is set so that the failed axis alone
  // makes the answer a failure.
  const result = { ...(await backfillWorldState({ episodes: [] }, {} as never)), episodesWritten: 1 };
  backfillWorldState.mockResolvedValueOnce({ ...result, failedAxes: ["cognitive"] });
  expect(await backfill()).toMatchObject({
    ok: false,
    degraded: true,
    reason: "世界状态的认知轴没有读成，这部分记录缺失——可重新提取",
  });
  backfillWorldState.mockRejectedValueOnce(new Error("no model"));
  expect(await backfill()).toEqual({ ok: false, reason: "backfill 执行失败：no model" });
  expect(await agents.runtime.runBackfill("unknown")).toEqual({ ok: false, reason: "session not found" });
});

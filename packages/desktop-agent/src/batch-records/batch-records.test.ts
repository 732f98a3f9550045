/*
 * Runs the batch file and the message stamp against the project folder that each test's own
 * runtime supplies. Batches go in through upsertBatchRun and come back through loadBatchRuns and
 * findActiveBatchRun, so cap, repair and ownership are checked on what is stored. The stamp tests
 * then look at the tags on a message, first with stamps set by hand, then with stamps taken from
 * the file.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { BatchRunState, SessionMessage } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { makeHiddenFolder } from "../files/hidden-folder";
import { logger } from "../runs/logger";
import { batchesFilePath, findActiveBatchRun, loadBatchRuns, upsertBatchRun } from "./batch-file";
import {
  clearActiveBatchStamp,
  markBatchStampReport,
  setActiveBatchStamp,
  stampBatchOnMessage,
  syncActiveBatchStamp,
} from "./message-stamp";

let agents: AgentRuntimeInTest;
let projectPath: string;
beforeEach(() => {
  agents = startAgentRuntime();
  projectPath = agents.projectPath;
});
afterEach(() => {
  vi.restoreAllMocks();
  // Stamps sit in a module-wide map that outlives a test.
  clearActiveBatchStamp(projectPath);
  agents.close();
});

/**
 * The id follows from createdAt, so the same number twice means the same batch: batch(5) is always
 * b5. Without a sessionId it is visible to every session.
 */
const batch = (createdAt: number, more: Partial<BatchRunState> = {}): BatchRunState => ({
  batchId: `b${createdAt}`,
  createdAt,
  orderedSceneIds: ["s1"],
  doneSceneIds: [],
  gear: "smart",
  status: "running",
  chapterMap: { s1: "第01章" },
  ...more,
});

it("keeps the ten newest batches, each once", () => {
  // The eleventh save pushes b1 out.
  for (let at = 1; at <= 11; at++) upsertBatchRun(projectPath, batch(at));
  upsertBatchRun(projectPath, batch(5, { status: "done" }));
  const runs = loadBatchRuns(projectPath) ?? [];
  expect(runs.map(({ createdAt }) => createdAt)).toEqual([11, 10, 9, 8, 7, 6, 5, 4, 3, 2]);
  // With 11 in front, b5 sits at index 11 - 5 = 6: replacing it neither moved nor doubled it.
  expect(runs[6]?.status).toBe("done");
});

it("never writes over a file that it cannot read, and leaves out single records that are damaged", () => {
  makeHiddenFolder(projectPath);
  const file = batchesFilePath(projectPath);
  // The first text parses but is no array, the second breaks off. Either way the load gives
  // undefined and the upsert throws before it saves.
  for (const text of ["{}", '[{"batchId"']) {
    writeFileSync(file, text);
    expect(loadBatchRuns(projectPath)).toBeUndefined();
    expect(() => upsertBatchRun(projectPath, batch(1))).toThrow("refusing upsert to avoid data loss");
    expect(readFileSync(file, "utf8")).toBe(text);
  }
  // The expected batch(2) shows that the schema fills in the missing doneSceneIds and strips the
  // unknown colour, while a wrong gear costs the whole record.
  const { doneSceneIds, ...older } = batch(2);
  writeFileSync(
    file,
    `\uFEFF${JSON.stringify([
      { ...batch(1), gear: "turbo" },
      { ...older, colour: "red" },
    ])}`,
  );
  expect(loadBatchRuns(projectPath)).toEqual([batch(2)]);
});

it("does not bring a deleted project's folder back", () => {
  rmSync(projectPath, { recursive: true });
  // A missing file loads as an empty list, so it is the saving that throws here.
  expect(() => upsertBatchRun(projectPath, batch(1))).toThrow();
  expect(existsSync(projectPath)).toBe(false);
  // afterEach closes whatever agents holds, so it gets a running one.
  agents = startAgentRuntime();
});

it("shows a session its own batches and those whose session is gone", () => {
  const warn = vi.spyOn(logger, "warn");
  const { id } = agents.leader;
  const other = agents.runtime.createSession({ agentName: "writer", projectPath, mode: "auto" });
  upsertBatchRun(projectPath, batch(3, { sessionId: other.id }));
  upsertBatchRun(projectPath, batch(1, { sessionId: id }));
  // The newest of the session's own, but paused, so it is no candidate.
  upsertBatchRun(projectPath, batch(4, { sessionId: id, status: "paused" }));
  expect(findActiveBatchRun(projectPath, id)?.batchId).toBe("b1");
  expect(warn).not.toHaveBeenCalled();
  // Without its owner b3 counts as an orphan. Now b3 and b1 both run, and the newer wins with a
  // warning.
  agents.runtime.deleteSession(other.id);
  expect(findActiveBatchRun(projectPath, id)?.batchId).toBe("b3");
  expect(warn).toHaveBeenCalledWith(expect.objectContaining({ count: 2 }), expect.stringContaining("newest wins"));
});

const stamped = (sessionId: string, message: Partial<SessionMessage> = {}) => {
  const one: SessionMessage = { id: "m", role: "assistant", content: "", createdAt: 0, ...message };
  stampBatchOnMessage(projectPath, sessionId, one);
  return [one.batchId, one.batchKind];
};
const untouched = [undefined, undefined];

it("stamps what the owner's agents say, once", () => {
  setActiveBatchStamp(projectPath, "b1", "s");
  expect(stamped("s")).toEqual(["b1", "progress"]);
  expect(stamped("s", { role: "tool" })).toEqual(["b1", "progress"]);
  expect(stamped("s", { role: "user" })).toEqual(untouched);
  expect(stamped("other")).toEqual(untouched);
  // The trailing slash must lead to the same map entry.
  markBatchStampReport(`${projectPath}/`, "b1", "s");
  expect(stamped("s")).toEqual(["b1", "report"]);
  expect(stamped("s", { batchId: "b0", batchKind: "progress" })).toEqual(["b0", "progress"]);
  clearActiveBatchStamp(projectPath);
  expect(stamped("s")).toEqual(untouched);
});

it("takes the stamp from the file at the start of a turn", () => {
  const { id } = agents.leader;
  upsertBatchRun(projectPath, batch(1, { sessionId: id }));
  expect(syncActiveBatchStamp(projectPath, "other")).toBeUndefined();
  expect(syncActiveBatchStamp(projectPath, id)?.batchId).toBe("b1");
  // A foreign session's turn must leave the owner's stamp in place.
  syncActiveBatchStamp(projectPath, "other");
  expect(stamped(id)).toEqual(["b1", "progress"]);
  upsertBatchRun(projectPath, batch(1, { sessionId: id, status: "done" }));
  syncActiveBatchStamp(projectPath, id);
  expect(stamped(id)).toEqual(untouched);

  upsertBatchRun(projectPath, batch(2, { sessionId: "gone" }));
  // The orphan is reported, but its stamp still names "gone", so this session's messages stay
  // untagged.
  expect(syncActiveBatchStamp(projectPath, id)?.batchId).toBe("b2");
  expect(stamped(id)).toEqual(untouched);
});

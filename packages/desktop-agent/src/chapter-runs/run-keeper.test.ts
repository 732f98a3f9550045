/*
 * Plays a run into the keeper in a temporary project folder and looks at what lies on disk
 * afterwards, as the last run and as archived text. Each test keeps the run before it tells
 * events, because the keeper writes nothing until it has a run to write.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChainEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { findLastRun, forgetKeptRun } from "../chapter-candidates/kept-runs";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { createRunKeeper } from "./run-keeper";

let projectPath: string;
beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "kept-run-"));
});
afterEach(() => rmSync(projectPath, { recursive: true }));

/**
 * `route-agent` is still pending, so the keeper does not take the run for judged and goes on
 * keeping it.
 */
const runAt = (status: RunSnapshot["status"]): RunSnapshot => ({
  ...{ runId: "r", status, projectPath, currentNodeId: "draft-writer-agent", errors: [] },
  ...{ completedNodes: ["brief-reviewer-node"], pendingNodes: ["draft-writer-agent", "route-agent"] },
  artifacts: { chapter_brief_input: { episodeId: "ep-1" }, scene_graph: { nodes: [] } },
});
/**
 * Pieces with the same message id and channel are joined into one event, hence the shared default
 * id.
 */
const writes = (delta: string, messageId = "m"): ChainEvent => ({
  type: "chain-delta",
  data: { ...{ nodeId: "draft-writer-agent", role: "w", seq: 0, phase: "writing" }, messageId, channel: "text", delta },
});

it("keeps a half written chapter for the window until the next run, and then in the archive", () => {
  const keeper = createRunKeeper(projectPath, "s");
  keeper.keep(runAt("running"));
  for (const piece of ["灯灭", "了。"]) keeper.tell(writes(piece));
  keeper.tell({ type: "chain-node-done", data: { nodeId: "__chain_run__", status: "aborted" } });
  // Keeping writes at once, so the test need not wait for the delayed write that telling has set
  // off.
  keeper.keep(runAt("aborted"));
  expect(findLastRun(projectPath)).toMatchObject({
    run: { status: "aborted", artifacts: { chapter_brief_input: { episodeId: "ep-1" } } },
    told: [writes("灯灭了。"), { data: { status: "aborted" } }],
  });
  // The scene graph comes from the project and is left out of the kept form.
  expect(findLastRun(projectPath)?.run.artifacts).not.toHaveProperty("scene_graph");

  // Creating the next keeper is enough: it archives the half written text and empties the former
  // run's events.
  createRunKeeper(projectPath, "another");
  expect(findLastRun(projectPath)).toBeUndefined();
  expect(archived()).toEqual(["灯灭了。"]);
});

it("leaves to the archive what a provider has broken off, when the author gives the run up or begins anew", () => {
  const keeper = createRunKeeper(projectPath, "s");
  keeper.keep(runAt("running"));
  keeper.tell(writes("灯灭了。"));
  // Only a node that ends as `done` has its text dropped from the events; after an error it stays.
  keeper.tell({ type: "chain-node-done", data: { nodeId: "draft-writer-agent", status: "error" } });
  keeper.keep(runAt("error"));
  forgetKeptRun(projectPath, "ep-1");
  expect([findLastRun(projectPath), archived()]).toEqual([undefined, ["灯灭了。"]]);
});

/**
 * Looks through all subfolders. `readdirSync` throws when there is no archive, so call this only
 * once something has been archived.
 */
function archived(): string[] {
  const archive = join(projectPath, ".brimel", "chapter-archive");
  const files = readdirSync(archive, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".md"));
  return files.map((file) => readFileSync(join(archive, file), "utf8"));
}

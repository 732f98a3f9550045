/*
 * Checks which outcome stageStorySyncFeedback makes of the tool's answer, using a fake handler and
 * a recorded log. The fake reports the patches as applied only when it was given autoApply, so the
 * outcome reveals whether the code asked for that.
 */
import type { FieldPatchEntry } from "@tessary/shared-contracts";
import { expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import type { ToolDispatcher } from "../tool-handlers/tool-dispatcher";
import { stageStorySyncFeedback } from "./story-sync-feedback";

const patch: FieldPatchEntry = {
  field: "asset_cards",
  action: "merge",
  data: { id: "lamp" },
  fieldVersion: 3,
  generatedBy: "story-sync-agent",
};
const { log, entries } = createRecordedLog();

/**
 * The same patch object fills the whole list, which is enough because only the number of patches
 * and the permission mode decide here.
 */
function stage(apply: ToolDispatcher["handleToolExecute"], permissionMode: "auto" | "suggest", count = 1) {
  const chapter = { chapterId: "12", projectPath: "/长夜", sessionId: "s", permissionMode };
  const feedback = { runId: "r", patches: Array(count).fill(patch), ...chapter, stop: new AbortController().signal };
  return stageStorySyncFeedback({ toolDispatcher: { handleToolExecute: apply }, log }, feedback);
}

it("applies a few patches where the session may, and has all others wait for the author", async () => {
  const apply = vi.fn<ToolDispatcher["handleToolExecute"]>(async ({ params }) => {
    const isApplied = (params as { autoApply?: true }).autoApply === true;
    const envelope = { type: "field_patch", field: "asset_cards", action: "edit", data: [{ path: ["lamp"] }] };
    const metadata = isApplied ? { applied: true, appliedFields: ["asset_cards"] } : { patches: [envelope] };
    return { title: "", output: "", metadata };
  });
  const note = "第 12 章 story-sync 提取";
  // Eight patches are applied at once in auto mode and nine wait, which pins the cap from both
  // sides. In suggest mode even a single patch waits.
  expect(await stage(apply, "auto", 8)).toEqual({ storySyncLanded: { note, fields: ["asset_cards"] } });
  // The fake's envelope carries no fieldVersion, so the default 0 is expected and not the 3 of the
  // patch sent in. The action and the data are the envelope's too, edit in place of merge.
  const waiting = { ...patch, action: "edit", data: [{ path: ["lamp"] }], fieldVersion: 0 };
  const review = { storySyncReview: { note, patches: [waiting] } };
  expect(await stage(apply, "auto", 9)).toEqual(review);
  expect(await stage(apply, "suggest")).toEqual(review);
});

it("leaves the chapter alone when the patches cannot be staged", async () => {
  const gone = () => Promise.reject(new Error("Unknown tool: story_sync_apply"));
  expect(await stage(gone, "auto")).toEqual({});
  // The outcome is empty and tells nothing of the failure, so the reason has to be found in the
  // log.
  expect(entries.at(-1)).toMatchObject({ err: "Unknown tool: story_sync_apply" });
});

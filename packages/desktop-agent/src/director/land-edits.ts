import type { RevisionIntent, SceneGraph } from "@tessary/shared-contracts";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ToolContext } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import { type FieldPatchEnvelope, readFieldPatch } from "../tools/field-patch";
import type { DirectorAtomicEdits } from "./director-outcome";

/** What became of the director's edits. */
export interface AtomicEditApplyOutcome {
  /** As it was written into the project document. */
  sceneGraphRefreshed?: SceneGraph;
  /** These two wait for the author. */
  sceneGraphPatch?: FieldPatchEnvelope;
  promisePatch?: FieldPatchEnvelope;
}

/** Writes the edits into the project, or has them wait for the author. The chapter goes on either way. */
export async function applyDirectorAtomicEdits(
  { sceneGraphActions, promiseActions }: DirectorAtomicEdits,
  autoApply: boolean,
  context: ToolContext,
): Promise<AtomicEditApplyOutcome> {
  const outcome: AtomicEditApplyOutcome = {};
  const update = async (toolId: ToolId, actions: readonly object[]) => {
    const warning = `director: ${toolId} failed → its edits are not in the story`;
    const caller = { projectPath: context.projectPath, context, warning, details: { autoApply } };
    return (await callTool(toolId, { actions, autoApply }, caller)).metadata;
  };

  if (sceneGraphActions.length > 0) {
    const metadata = await update("scene_graph_update", sceneGraphActions);
    if (!autoApply) outcome.sceneGraphPatch = readFieldPatch(metadata);
    else if (metadata?.applied === true) outcome.sceneGraphRefreshed = readSceneGraph(metadata.data);
  }
  // The beats of a promise may lie in scenes that the first call adds.
  if (promiseActions.length > 0) {
    const metadata = await update("promise_ledger_update", promiseActions);
    if (!autoApply) outcome.promisePatch = readFieldPatch(metadata);
  }
  return outcome;
}

/** Tells the chain that the prose may follow the new structure. */
export function buildStructuralEditIntent(): RevisionIntent {
  return {
    change: { summary: "结构编辑（Director atomic-edit）后按新场景图重新生成正文" },
    lockedItems: [],
    rationale: {
      source: "audit-finding",
      note: "Director 据上章 cross-chapter 审核提议原子编辑，落盘后刷新 scene_graph 触发正文重生成",
    },
    provenance: {
      rawUserInstruction: "(Director 自动提议的结构编辑，非用户直选)",
      compilerNote: "structuralEdit: scene_graph 已更新（atomic-edit 落盘），正文按新结构生成",
    },
    structuralEdit: true,
  };
}

export function buildRevisionCommitMessage(type: string, trigger: string): string {
  return `revision: ${type} (${trigger})`;
}

/** Keeps the project as it is now as a version, if anything has changed. */
export async function commitRevisionNode(message: string, context: ToolContext): Promise<void> {
  const caller = { projectPath: context.projectPath, context, details: { message } };
  const status = await callTool(
    "git_status",
    {},
    { ...caller, warning: "director: git_status failed → commit anyway" },
  );
  // Without an answer there may be changes.
  if (status.error === undefined && !(Number(status.metadata?.count) > 0)) return;
  const commit = await callTool("git_commit", { message }, { ...caller, warning: "director: no version was saved" });
  if (commit.error === undefined) logger.info({ message }, "director: version saved");
}

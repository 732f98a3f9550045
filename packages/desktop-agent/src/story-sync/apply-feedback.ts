/*
 * Decides whether the patches drawn from a chapter are dropped, merely mentioned, proposed or
 * written, and words the outcome for the author. Early checks drop what is empty, paused or
 * unsettled, and the read-only mode answers before any tool is called. Everything else goes
 * through `story_sync_apply`, whose metadata then decides the reply. A failed or absent tool
 * becomes a line in the reply as well.
 */
import {
  formatStorySyncChapterLabel,
  type PermissionMode,
  recordsIn,
  STORY_SYNC_REVIEW_CAP,
  textsIn,
} from "@tessary/shared-contracts";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import type { ToolContext } from "../contracts/tool";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import { type FieldPatchEnvelope, readFieldPatch } from "../tools/field-patch";

export interface StorySyncFeedbackCall {
  summary: Pick<ChainRunSummary, "storySync" | "routeDecision">;
  ctx: ToolContext;
  permissionMode: PermissionMode;
  /** The accepted chapter's, if it is known. */
  chapterId: string | undefined;
  isPaused: boolean;
}

export interface StorySyncFeedback {
  /** For the reply; the first is empty. */
  lines: string[];
  /** For the author's review. */
  patches?: FieldPatchEnvelope[];
}

/** Only a text that is kept, or that the author may still keep, changes the settings. */
const SETTLED_ROUTES: readonly unknown[] = ["accept_as_truth", "escalate_user"];

/** Carries over into the settings what the chapter's prose has established. Undefined when there is nothing of it. */
export async function applyStorySyncFeedback({
  summary: { storySync, routeDecision },
  ctx,
  permissionMode,
  chapterId,
  isPaused,
}: StorySyncFeedbackCall): Promise<StorySyncFeedback | undefined> {
  if (!storySync || storySync.patches.length === 0 || isPaused) return undefined;
  // A missing route decision counts as unsettled, too.
  if (!SETTLED_ROUTES.includes(routeDecision?.decision)) return undefined;
  const { runId = "story-sync", patches } = storySync;
  const count = patches.length;
  // `count` is of patches but `fields` names each field once: two character cards read as 2
  // patches for "asset_cards".
  const fields = listFields(patches);
  const say = (line: string) => ({ lines: ["", line] });
  if (permissionMode === "readonly") {
    return say(`正文反哺（只读模式，仅建议）：本章提取 ${count} 条设定补丁（${fields}）——切到建议/全权档后可落地。`);
  }

  // `||` lets an empty id fall back to the summary's as well, not only an undefined one.
  const note = `${formatStorySyncChapterLabel(chapterId || storySync.chapterId)} story-sync 提取`;
  const isOverCap = count > STORY_SYNC_REVIEW_CAP;
  // Too many patches take away the right to write directly even in "auto": with a limit of 8,
  // eight may be applied and nine become a proposal.
  const mayApply = permissionMode === "auto" && !isOverCap;
  const { metadata, missing, error } = await callTool(
    "story_sync_apply",
    { runId, patches, ...(mayApply && { autoApply: true }), chapterNote: note },
    {
      projectPath: ctx.projectPath,
      context: ctx,
      warning: "write_chapter: story_sync_apply failed → the settings do not know the chapter",
      details: { patches: count },
    },
  );
  if (missing) {
    logger.warn(
      { patches: count },
      "write_chapter: story_sync_apply is not registered → the settings stay as they were",
    );
    return say(`正文反哺：本章提取 ${count} 条设定补丁（${fields}），但落盘工具暂不可用——补丁未呈现，可重跑本章回收。`);
  }
  if (error !== undefined) {
    return say(`正文反哺：${count} 条设定补丁（${fields}）转出失败——本章反哺未落地，可重跑本章回收。`);
  }

  // Refusals can accompany either outcome, so the text is made once and stays empty when there are
  // none. Field names are not merged here: two refused cards list "asset_cards" twice.
  const skipped = recordsIn(metadata?.skipped);
  const refused =
    skipped.length > 0 ? `（拒 ${skipped.length} 条：${skipped.map(({ field }) => field).join(", ")}）` : "";
  // This goes by what the tool reports, not by `mayApply`, so the author is told of a write only
  // when one is confirmed.
  if (metadata?.applied === true) {
    const landed = textsIn(metadata.appliedFields);
    return say(
      `正文反哺（${note}）：${landed.length} 个设定字段已自动落盘（${landed.join(", ") || "无"}，source='agent'）${refused}。`,
    );
  }
  // Entries that `readFieldPatch` cannot read fall out here, so the number announced below is that
  // of the patches really handed over. It may be lower than `count`, since several patches for one
  // field can come back as one.
  const proposed = recordsIn(metadata?.patches).flatMap((patch) => readFieldPatch(patch) ?? []);
  if (proposed.length === 0) {
    // The settings have it all.
    if (metadata?.ok === true && skipped.length === 0) return undefined;
    return say(
      `正文反哺（${note}）：${count} 条补丁在投影中全部被拒${refused}——未落盘（补丁与当前字段不可合并/版本过期）。`,
    );
  }
  const overCap = isOverCap ? `——超单次上限 ${STORY_SYNC_REVIEW_CAP} 条，已强制转人工审阅` : "";
  return {
    ...say(
      `正文反哺（${note}）：本章提取的设定变更已生成 ${proposed.length} 个字段补丁（${listFields(proposed)}）${overCap}${refused}，等待你在工作台审阅后落盘。`,
    ),
    patches: proposed,
  };
}

function listFields(patches: readonly { field: string }[]): string {
  return [...new Set(patches.map(({ field }) => field))].join(", ");
}

import { type BatchRunState, errorMessage, isFilledText, type ResearchSuspension } from "@tessary/shared-contracts";
import { findActiveBatchRun, upsertBatchRun } from "../batch-records/batch-file";
import type { ToolContext } from "../contracts/tool";
import { logger } from "../runs/logger";

// Nothing here throws: a chapter that was stopped is reported, whatever becomes of the books about it.

/** After a day the author may have changed anything: a suspension of yesterday says nothing about today. */
export const SUSPENSION_STREAK_DECAY_MS = 24 * 60 * 60 * 1000;

/** How often a chapter was suspended in a row, by session and episode. It ends with the process. */
const streaks = new Map<string, { count: number; lastAt: number }>();

const streakKey = (sessionId: string, episodeId: string): string => `${sessionId}:${episodeId}`;

export function readSuspensionStreak(sessionId: string, episodeId: string, now = Date.now()): number {
  const key = streakKey(sessionId, episodeId);
  const streak = streaks.get(key);
  if (!streak) return 0;
  if (now - streak.lastAt <= SUSPENSION_STREAK_DECAY_MS) return streak.count;
  streaks.delete(key);
  return 0;
}

export function peekSuspensionStreak(sessionId: string, episodeId: string): number {
  return readSuspensionStreak(sessionId, episodeId);
}

export function bumpSuspensionStreak(sessionId: string, episodeId: string): number {
  const now = Date.now();
  const count = readSuspensionStreak(sessionId, episodeId, now) + 1;
  streaks.set(streakKey(sessionId, episodeId), { count, lastAt: now });
  return count;
}

export function clearSuspensionStreak(sessionId: string, episodeId: string): void {
  streaks.delete(streakKey(sessionId, episodeId));
}

/** Why the chapter was not begun, for the leader and the author. */
export function formatResearchSuspensionDetail({ kind, rounds, gaps = [], evidence }: ResearchSuspension): string[] {
  if (kind === "verify_exhausted") {
    return [
      `本章出发核查 ${rounds} 轮仍未通过（verify_exhausted）——写手在动笔前的调查简报始终有缺漏未清空，本章挂起：`,
      ...(gaps.length > 0
        ? gaps.map(({ desc, source_hint }) => `  · 缺漏：${desc}（补查线索：${source_hint}）`)
        : ["  ·（挂起载荷未附缺漏清单——防御性兜底形态，正常路径不应出现）"]),
    ];
  }
  const { contradictions = [], deviations = [] } = evidence ?? {};
  const items = [
    ...contradictions.map(({ desc }) => `  · 矛盾：${desc}`),
    ...deviations.map(
      ({ scene_ref, plan_says, brief_says, reason }) =>
        `  · 偏离：${scene_ref}——计划 ${plan_says} / 写手拟 ${brief_says}（${reason}）`,
    ),
  ];
  return [
    "本章动笔前自查发现任务卡与资料矛盾 / 写前偏离（research_contradiction）——结构性问题不带病开写，本章挂起，须作者决断：",
    ...(items.length > 0 ? items : ["  ·（证据清单为空——核查器升级判定，见日志）"]),
  ];
}

/** The batch goes on with its other chapters. */
export async function markSuspendedChapterInBatch(
  ctx: ToolContext,
  chapterId: string | undefined,
  { kind }: ResearchSuspension,
  episodeId?: string,
): Promise<string[]> {
  const sceneCount = markChapter(ctx, { chapterId, episodeId }, suspend);
  if (sceneCount === 0) return [];
  const label = kind === "research_contradiction" ? "矛盾/偏离" : "核查未过";
  return [`批量标记：本章 ${sceneCount} 场已标挂起（${label}）——批量继续其他章，作者决断后重写本章。`];
}

/** The chapter's text waits for the author. It is done as far as the batch goes, and must not be written once more. */
export async function markWaitingChapterInBatch(
  ctx: ToolContext,
  chapterId: string,
  episodeId?: string,
): Promise<void> {
  markChapter(ctx, { chapterId, episodeId }, ({ orderedSceneIds, doneSceneIds, waitingSceneIds = [] }, scenes) => {
    const done = new Set([...doneSceneIds, ...scenes]);
    return {
      doneSceneIds: orderedSceneIds.filter((id) => done.has(id)),
      waitingSceneIds: [...new Set([...waitingSceneIds, ...scenes])],
    };
  });
}

/** Gives the chapter up where nobody is to be asked: no text lands, and none is offered. */
export async function abandonChapterForHardStop({
  ctx,
  chapterId,
  episodeId,
  reason,
}: {
  ctx: ToolContext;
  chapterId: string | undefined;
  episodeId: string;
  reason: string;
}): Promise<string[]> {
  ctx.skillExecutor?.clearChainSnapshot(ctx.sessionId);
  clearSuspensionStreak(ctx.sessionId, episodeId);
  markChapter(ctx, { chapterId, episodeId }, suspend);
  return [
    "",
    `【本章已终弃】${reason}——按真全自动档（强难停点关）的安全处置：未落盘、无章节候选。作者过目决断后可重跑该章（调整任务卡或切回强难停点开档让系统停下叫人）。`,
  ];
}

type Marks = Partial<Pick<BatchRunState, "doneSceneIds" | "suspendedSceneIds" | "waitingSceneIds">>;

function suspend({ suspendedSceneIds = [] }: BatchRunState, scenes: readonly string[]): Marks | undefined {
  const added = scenes.filter((id) => !suspendedSceneIds.includes(id));
  return added.length > 0 ? { suspendedSceneIds: [...suspendedSceneIds, ...added] } : undefined;
}

/**
 * How many scenes the chapter has in the batch at work, if its marks were written; else 0. One that was only planned when the
 * batch began stands there under its episode, and gets its own name here.
 */
function markChapter(
  { projectPath, sessionId }: ToolContext,
  { chapterId, episodeId }: { chapterId?: string; episodeId?: string },
  mark: (batch: BatchRunState, scenes: readonly string[]) => Marks | undefined,
): number {
  const names = [chapterId, episodeId].filter(isFilledText);
  const batch = names.length > 0 ? findActiveBatchRun(projectPath, sessionId) : undefined;
  if (!batch) return 0;
  const scenes = Object.keys(batch.chapterMap).filter((sceneId) => names.includes(batch.chapterMap[sceneId] ?? ""));
  const marks = scenes.length > 0 ? mark(batch, scenes) : undefined;
  if (!marks) return 0;
  try {
    const named = chapterId ? Object.fromEntries(scenes.map((sceneId) => [sceneId, chapterId])) : {};
    const chapterMap = { ...batch.chapterMap, ...named };
    upsertBatchRun(projectPath, { ...batch, ...marks, chapterMap, updatedAt: Date.now() });
    return scenes.length;
  } catch (error) {
    logger.warn({ projectPath, chapterId, err: errorMessage(error) }, "batch-state: chapter could not be marked");
    return 0;
  }
}

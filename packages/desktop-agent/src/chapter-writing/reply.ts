/*
 * Settles what a chain run has left behind and turns it into the lines and metadata of one reply.
 * The steps with effects run one after another, because later ones need the results of earlier
 * ones: whether a pause is disposed of, where the text was placed, which chapter was made. The
 * lines are put together afterwards, in a reading order that differs from the order of the work.
 * The small line builders at the end merely read the summary or the call and give an empty list
 * when there is nothing to say.
 */
import { recordsIn } from "@tessary/shared-contracts";
import { runArcAuditPostSettle } from "../arc-audit/run-audits";
import { recountDraftWordCount } from "../chapter-chain/draft/edited-draft";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { writeLintChapterLedger } from "../prose-lint/chapter-ledger";
import { applyStorySyncFeedback } from "../story-sync/apply-feedback";
import { candidateSection } from "./candidate";
import type { ChapterCall, ReplySection } from "./chapter-call";
import { directorSection } from "./director-section";
import type { Escalation } from "./escalation";
import { escalationFindings, escalationSection } from "./escalation-lines";
import { placeAcceptedText, staleDerivationSection, unfinishedSection } from "./land-chapter";
import { isStagePause, pauseSection, reviewCard } from "./pause-lines";
import type { RetiredStage } from "./paused-run";
import type { DirectorWork } from "./prepare-artifacts";

/** Settles what the run has left behind and tells of it, in the order in which the leader and the author read it. */
export async function settleChapter(
  call: ChapterCall,
  escalation: Escalation,
  work: DirectorWork,
  retiredStage?: RetiredStage,
): Promise<Required<ReplySection>> {
  const { summary } = escalation;
  const { context, mode } = call;
  const isPaused = summary.status === "paused";

  // Has to be known first: whether the pause is disposed of decides further down between a review
  // card and a candidate.
  const pause = await pauseSection(call, escalation);
  const escalationLines = await escalationSection(call, escalation);
  const placed = await placeAcceptedText(call, summary);
  // The chapter named by the run's own acceptance goes before the one that was asked for. Both can
  // be missing when the episode has no chapter yet.
  const chapterId = summary.chapter_accept?.chapterId ?? call.chapterId;
  // After a stop nothing more of the story is synced, and both the lines and the patches of that
  // step drop out of the reply.
  const storySync = context.abort.aborted
    ? undefined
    : await applyStorySyncFeedback({ summary, ctx: context, permissionMode: mode, chapterId, isPaused });
  // A stage pause that still waits for the author brings its card without lines of its own. In the
  // other cases the candidate section decides, and it is told where the text was placed and
  // whether the pause is settled.
  const decision: ReplySection =
    isStagePause(summary) && !pause.isDisposedOf
      ? { lines: [], metadata: reviewCard(call, summary) }
      : await candidateSection(call, escalation, { ...placed, isDisposedOf: pause.isDisposedOf });
  const director = directorSection(call, work);
  // A paused run has no final text yet, so its ledgers are left alone. A chapter made just now by
  // the placing step gives its id here if neither the summary nor the call knew one.
  const afterwards = isPaused ? [] : await settleLedgers(call, summary, chapterId ?? placed.created?.chapterId);

  const findings = escalationFindings(call, escalation);
  // In the metadata a later spread wins over an earlier one, so the director's keys would replace
  // equal keys of the decision. The ledger lines close the text because they tell of work done
  // after the chapter itself.
  return {
    lines: [
      ...headLines(summary),
      ...migrationNote(retiredStage),
      ...hintLines(call, summary),
      ...pause.lines,
      ...escalationLines,
      ...staleDerivationSection(summary, placed),
      ...unfinishedSection(call, summary),
      ...decision.lines,
      ...director.lines,
      ...(storySync?.lines ?? []),
      ...archiveLines(summary),
      ...driftLines(summary),
      ...afterwards,
    ],
    metadata: {
      // A text that has landed is offered nowhere: the page hears of its chapter here.
      summary: placed.file && placed.created ? { ...summary, chapter_accept: placed.created } : summary,
      ...(findings && { findings }),
      ...decision.metadata,
      ...director.metadata,
      ...(storySync?.patches && { storySyncPatches: storySync.patches }),
    },
  };
}

/**
 * Runs the arc audit and then writes the lint ledger. The audit's lines are what the reply shows;
 * the lint step leaves its result in the project without a word. The audit may apply its findings
 * by itself in auto mode.
 */
async function settleLedgers(
  { context, episodeId, project, artifacts, mode, brief }: ChapterCall,
  summary: ChainRunSummary,
  chapterId: string | undefined,
): Promise<string[]> {
  const lines = await runArcAuditPostSettle({
    summary,
    ctx: context,
    episodeId,
    episodeOutlines: project.episode_outlines,
    sceneGraph: artifacts.scene_graph,
    outlinePhases: project.outlinePhases,
    autoApplyFlag: mode === "auto",
    chapterBrief: brief,
    initialArtifacts: artifacts,
  });
  await writeLintChapterLedger({ projectPath: context.projectPath, chapterId, text: summary.draftText });
  return lines;
}

export function headLines({
  status,
  draftTitle,
  draftText = "",
  reviewVerdict,
  routeDecision,
  errors,
}: ChainRunSummary): string[] {
  // The status line is there in every case and the others appear when their value does. A run with
  // two errors and no draft gives "status: error" and "errors: a; b". The length is counted anew
  // from the text instead of being taken from the summary.
  return [
    `status: ${status}`,
    ...(draftTitle ? [`draft: ${draftTitle} (${recountDraftWordCount(draftText)} 字)`] : []),
    ...(reviewVerdict ? [`review verdict: ${reviewVerdict}`] : []),
    ...(routeDecision ? [`route: ${routeDecision.decision} — ${routeDecision.reason}`] : []),
    ...(errors.length > 0 ? [`errors: ${errors.join("; ")}`] : []),
  ];
}

/**
 * The empty first entry sets the note off from the status lines by a blank line once the lines are
 * joined.
 */
function migrationNote(stage: RetiredStage | undefined): string[] {
  if (!stage) return [];
  return [
    "",
    `【快照迁移】上一条暂停链停在旧 ${stage} 停点（链流程重排后已退役）——已废弃该快照并按本次任务卡重新开跑本章。`,
  ];
}

function hintLines({ project }: ChapterCall, { compileReport }: ChainRunSummary): string[] {
  // A single card of type character is enough to silence the hint; whether the characters of this
  // very chapter have cards is not looked at.
  const hasCharacters = recordsIn(project.asset_cards).some(({ type }) => type === "character");
  return [
    ...(hasCharacters
      ? []
      : [
          "【设定提示】本章写作时项目还没有任何角色卡——写手对人物的把握只能来自大纲与集纲的转述。建议下一章前为出场人物各建一张一句话基础卡（asset_cards_update），提升人物刻画的一致性。",
        ]),
    ...(compileReport?.overloaded
      ? [
          `【复杂场景信号】本章任务卡与设定在自动瘦身（收窄状态快照、移出可自查段落）后规模估算仍约 ${compileReport.total} tokens，超过机械警戒线——通常意味着本章场景过多或数据异常膨胀，不是质量问题。建议与作者商议拆章或清理膨胀数据；由人裁决，系统不会自动拦截。`,
        ]
      : []),
  ];
}

/**
 * A summary without the field is treated like one with an empty list, so neither leaves a heading
 * without entries.
 */
function archiveLines({ archiveIssues = [] }: ChainRunSummary): string[] {
  if (archiveIssues.length === 0) return [];
  return [
    "",
    `出发核查发现 ${archiveIssues.length} 条档案议题（设定卡疑似过时或与正文矛盾——核查员只报告不改档案）：`,
    ...archiveIssues.map(({ card_ref, problem }) => `  · ${card_ref}：${problem}`),
    "可与我讨论如何处理（改设定卡 / 暂记不理）。",
  ];
}

/**
 * The heading quotes the time window of the first warning. With a window of [3, 5], a slice at
 * storyTime 2 and direction "before" is listed as 之前; any other direction is listed as 之后.
 */
function driftLines({ driftWarnings = [] }: ChainRunSummary): string[] {
  const [first] = driftWarnings;
  if (!first) return [];
  return [
    "",
    `发现 ${driftWarnings.length} 处故事时间漂移（本章提取的事件时间落在本章场景时间窗 [${first.windowMin}, ${first.windowMax}] 之外）：`,
    ...driftWarnings.map(
      ({ sliceId, storyTime, direction }) =>
        `  · ${sliceId}（storyTime ${storyTime}，在场景时间窗${direction === "before" ? "之前" : "之后"}）`,
    ),
    "可与我讨论如何处理（核对场景图的故事时间 / 重提取该章世界状态）。",
  ];
}

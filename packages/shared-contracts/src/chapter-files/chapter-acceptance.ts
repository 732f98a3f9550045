import type { StoryDecision } from "../story-ledgers/story-decisions";
import { recordOf } from "../text/record";
import { chapterToWrite, type EpisodesAndChapters } from "./episode-chapters";

/** A draft on its way into a chapter. What it does not name stays as it is. */
export interface ChapterCandidate {
  content: string;
  title?: string;
  summary?: string;
  wordCount?: number;
}

/** What a finished run hands over so that its draft becomes the chapter's text. */
export interface ChapterAcceptance {
  /** The episode's id as long as it has no chapter: landing the text makes one. */
  chapterId: string;
  /** The chapter is this episode's from now on. */
  episodeId?: string;
  candidate: ChapterCandidate;
  runId: string;
  storyDecisions?: StoryDecision[];
}

const SKIP_TEXTS = {
  "no-draft": "draft 产出为空（draft-writer 未生成正文），无法持久化",
  "no-nowiso": "时间戳缺失（nowISO 未注入），无法登记 StoryDecision",
  "no-chapter": "这一集还没有章节，也没能为它新建一章：它已不在大纲里，或指定的章节写的是另一集",
} as const;
export type AcceptSkipReason = keyof typeof SKIP_TEXTS;

export interface FinishedChapterRun {
  runId: string;
  artifacts: Readonly<Record<string, unknown>>;
}

export interface ChapterAcceptContext {
  nowISO: string | undefined;
  episodeId: string;
  document: EpisodesAndChapters;
  /** The chapter that the caller named, if any. */
  directChapterId?: string;
}

/** For a chapter that the story has. */
export function buildChapterAccept(
  snapshot: FinishedChapterRun,
  context: ChapterAcceptContext,
): ChapterAcceptance | { skipReason: AcceptSkipReason } {
  const accepted = acceptText(snapshot, context);
  const { document, episodeId, directChapterId } = context;
  const hasChapter = chapterToWrite(document, episodeId, directChapterId).chapterId !== undefined;
  return "skipReason" in accepted || hasChapter ? accepted : { skipReason: "no-chapter" };
}

/** Whether or not the episode has its chapter yet. */
export function acceptText(
  { runId, artifacts }: FinishedChapterRun,
  { nowISO, episodeId, document, directChapterId }: ChapterAcceptContext,
): ChapterAcceptance | { skipReason: AcceptSkipReason } {
  if (!nowISO) return { skipReason: "no-nowiso" };
  const candidate = candidateFromDraft(artifacts["draft.initial"]);
  if (!candidate) return { skipReason: "no-draft" };
  const { chapterId = episodeId } = chapterToWrite(document, episodeId, directChapterId);
  const routeDecision = recordOf(artifacts.route_decision);
  const storyDecisions = buildAcceptStoryDecisions({ routeDecision, episodeId, runId, nowISO });
  return { chapterId, episodeId, candidate, runId, ...(storyDecisions && { storyDecisions }) };
}

export function describeAcceptSkip(reason: AcceptSkipReason): string {
  return SKIP_TEXTS[reason];
}

/** Where the text departs from the plan and stands, the record of the story's decisions says so. */
export function buildAcceptStoryDecisions(input: {
  routeDecision?: Readonly<Record<string, unknown>> | undefined;
  episodeId: string;
  runId: string;
  nowISO: string;
}): [StoryDecision] | undefined {
  const { routeDecision, episodeId, runId, nowISO } = input;
  if (routeDecision?.deviation !== true) return undefined;
  const confirmedByAuthor = routeDecision.decision === "escalate_user";
  const { reason } = routeDecision;
  return [
    {
      id: `accept-${runId}`,
      summary: confirmedByAuthor
        ? "正文偏离计划，经灰区裁决后接受为真相（escalate_accepted）"
        : "正文偏离计划，按正文为真相接受（accept_as_truth）",
      reason: typeof reason === "string" && reason ? reason : "route 判定正文偏离计划，按正文为真相接受",
      alternatives: [],
      risk: "后续章节的计划 / 状态须据此偏离校正（正文 = 真相，计划追正文）",
      status: "decided",
      source: confirmedByAuthor ? "escalate_accepted" : "accept_as_truth",
      landingState: `已体现在 episode ${episodeId} 正文`,
      relatedEpisodeId: episodeId,
      createdAt: nowISO,
    },
  ];
}

function candidateFromDraft(artifact: unknown): ChapterCandidate | undefined {
  const { text, title } = recordOf(artifact) ?? {};
  // A reply of blanks alone must not take the place of a written chapter.
  if (typeof text !== "string" || text.trim() === "") return undefined;
  return {
    content: text,
    ...(typeof title === "string" && { title }),
    // Models count badly.
    wordCount: text.replace(/\s/g, "").length,
  };
}

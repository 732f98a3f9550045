import type {
  ChapterDerivation,
  ReExtractionAnswer,
  ResumedChapterRun,
  RevisionIntentAnswer,
} from "../../chapter-run/run-answers";
import type {
  ChapterDerivationStatusInput,
  CompileRevisionIntentInput,
  ReExtractChapterInput,
  ResumeChapterChainInput,
  RunChapterChainRequest,
} from "../../chapter-run/run-requests";
import type { BrokenOffRun, ReviewedDraft, WaitingChapter } from "../../chapter-run/waiting-chapter";
import { request } from "../member-kinds";

/** The chapter chain. */
export const chapterChainMembers = {
  runChapterChain: request("tessary:run-chapter-chain").as<(input: RunChapterChainRequest) => ResumedChapterRun>(),
  resumeChapterChain:
    request("tessary:resume-chapter-chain").as<(input: ResumeChapterChainInput) => ResumedChapterRun>(),
  chapterDerivationStatus: request("tessary:chapter-derivation-status").as<
    (input: ChapterDerivationStatusInput) => { chapters: ChapterDerivation[] }
  >(),
  reExtractChapter:
    request("tessary:re-extract-chapter").as<
      (input: Pick<ReExtractChapterInput, "projectPath" | "chapterId">) => ReExtractionAnswer
    >(),
  compileRevisionIntent: request("tessary:compile-revision-intent").as<
    (input: CompileRevisionIntentInput) => RevisionIntentAnswer
  >(),
  /** The texts that wait for the author's decision, also from before the last start. */
  listWaitingChapters: request("tessary:waiting-chapters").as<(projectPath: string) => WaitingChapter[]>(),
  /** The project's last chapter run, for a window that has not followed it. */
  takeUpLastRun: request("tessary:broken-off-run").as<(projectPath: string) => BrokenOffRun | null>(),
  /** Puts the author's corrections into the draft that is under review. Rejects when they are not on disk. */
  keepReviewedDraft: request("tessary:keep-reviewed-draft").as<(projectPath: string, draft: ReviewedDraft) => void>(),
  /** Answers where the archive holds the texts that the author had corrected. */
  rejectWaitingChapters: request("tessary:reject-waiting-chapters").as<
    (projectPath: string, chapters: { chapterId: string; episodeId?: string }[]) => string[]
  >(),
};

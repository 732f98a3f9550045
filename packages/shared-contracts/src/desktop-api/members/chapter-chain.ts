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
import type { ReviewedDraft, WaitingChapter } from "../../chapter-run/waiting-chapter";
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
  /** Written chapters on which the author has not decided yet, also from before the last start. */
  listWaitingChapters: request("tessary:waiting-chapters").as<(projectPath: string) => WaitingChapter[]>(),
  /** With the window its run ends. From the next start on the text is one of the waiting chapters. */
  keepReviewedDraft: request("tessary:keep-reviewed-draft").as<(projectPath: string, draft: ReviewedDraft) => void>(),
  rejectWaitingChapters: request("tessary:reject-waiting-chapters").as<
    (projectPath: string, chapterIds: string[]) => void
  >(),
};

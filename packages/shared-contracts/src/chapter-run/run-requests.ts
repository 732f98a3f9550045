import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { chapterBriefSchema } from "./chapter-brief";
import { revisionIntentSchema } from "./revision-intent";

/** How often a run pauses for the author. */
const autonomySchema = z.enum(["readonly", "suggest", "auto"]);

export const runChapterChainInputSchema = z.object({
  projectPath: nonEmptyText,
  episodeId: nonEmptyText,
  chapterBrief: chapterBriefSchema.optional(),
  /** The chapter to write into, where it is not the one that belongs to the episode. */
  chapterId: z.string().optional(),
  autonomy: autonomySchema.default("auto"),
});
export type RunChapterChainInput = z.infer<typeof runChapterChainInputSchema>;
/** As a page sends it. */
export type RunChapterChainRequest = z.input<typeof runChapterChainInputSchema>;

/** The author's decision on a paused run. */
export const resumeChapterChainInputSchema = z
  .object({
    projectPath: nonEmptyText,
    sessionId: nonEmptyText,
    /** The run that the decision is about. Absent in reviews of older versions. */
    chainId: z.string().optional(),
    chapterId: z.string().optional(),
    /** "stop" ends what an earlier decision has set going, and decides nothing itself. */
    action: z.enum(["continue", "accept", "redo", "abort", "stop"]),
    feedback: z.string().optional(),
    revisionIntent: revisionIntentSchema.optional(),
    /** Lets a draft pass that the revision guard stopped. */
    guardOverride: z.literal("force-accept").optional(),
    /** The final draft as the author edited it by hand. */
    editedDraft: nonEmptyText.optional(),
  })
  .refine(({ guardOverride, action }) => guardOverride === undefined || action === "redo", {
    path: ["guardOverride"],
    message: "guardOverride 仅 action=redo 合法（soft-violation pause 时 guard 已 completedNodes，continue 会跳过）",
  })
  .refine(({ editedDraft, action }) => editedDraft === undefined || action === "accept", {
    path: ["editedDraft"],
    message:
      "editedDraft 仅 action=accept 合法（终稿手改全文是接受动作的可选载荷；redo 改稿走 feedback/revisionIntent）",
  })
  .refine(({ editedDraft }) => editedDraft === undefined || editedDraft.trim() !== "", {
    path: ["editedDraft"],
    message: "editedDraft 不能为空白串（终稿手改需有实质内容；清空正文请用 abort）",
  });
export type ResumeChapterChainInput = z.infer<typeof resumeChapterChainInputSchema>;

/** The author's wish for a selected passage of a draft. */
export const compileRevisionIntentInputSchema = z.object({
  projectPath: nonEmptyText,
  sessionId: nonEmptyText,
  selectedPassage: nonEmptyText,
  userInstruction: nonEmptyText,
  chapterContext: z.string().optional(),
  auditFindings: z.string().optional(),
  /** Where the selection stands in `draftText`. */
  selectionFrom: countFromZero,
  selectionTo: countFromZero,
  draftText: z.string(),
  /** How much text the anchor keeps on either side of the passage. */
  anchorContextChars: z.number().int().min(1).optional(),
});
export type CompileRevisionIntentInput = z.infer<typeof compileRevisionIntentInputSchema>;

export const reExtractChapterInputSchema = z.object({
  projectPath: nonEmptyText,
  chapterId: nonEmptyText,
  autonomy: autonomySchema.default("suggest"),
});
export type ReExtractChapterInput = z.infer<typeof reExtractChapterInputSchema>;

/** Without a chapter, every chapter of the project. */
export const chapterDerivationStatusInputSchema = z.object({
  projectPath: nonEmptyText,
  chapterId: z.string().optional(),
});
export type ChapterDerivationStatusInput = z.infer<typeof chapterDerivationStatusInputSchema>;

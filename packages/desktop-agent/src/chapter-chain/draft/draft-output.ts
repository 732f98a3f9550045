import { isFilledText, recordOf } from "@tessary/shared-contracts";
import { z } from "zod";
import type { NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { extractJson } from "../../model-calls/extract-json";
import { DRAFT_KEY } from "../artifact-keys";
import { readRevisionIntent } from "./revision-directive";

/** The chapter as its writer hands it in. */
export const draftOutputSchema = z
  .object({
    title: z.string(),
    text: z.string(),
    /** The model's own count. */
    wordCount: z.coerce.number().optional(),
    chapterId: z.string().optional(),
    /** Only this passage was rewritten. */
    passageText: z.string().optional(),
  })
  .refine(({ text, passageText = "" }) => text.trim() !== "" || passageText.trim() !== "", {
    error: "draft-writer 输出 text 与 passageText 均空——正文核心缺失（段落级改稿时 passageText 必填）",
  });
export type DraftOutput = z.infer<typeof draftOutputSchema>;

/** Throws when the reply is no draft. */
export function parseDraftOutput(content: string, { artifacts }: RunSnapshot): NodeResult {
  const draft = draftOutputSchema.parse(JSON.parse(extractJson(content)));
  const isPassage = !!draft.passageText && readRevisionIntent(artifacts.revision_intent)?.scope !== undefined;
  return { stateKey: DRAFT_KEY, artifact: isPassage ? besideFormerText(draft, artifacts[DRAFT_KEY]) : draft };
}

/** The chapter stays as it was until the revision guard has let the passage in. */
function besideFormerText(draft: DraftOutput, former: unknown): Record<string, unknown> {
  const { title, text, isCorrected } = recordOf(former) ?? {};
  if (!isFilledText(text)) {
    const message = "段落级改稿但无 previousText（draft.initial.text 缺），无法保改前整章——请重试";
    return { error: true, nodeId: "draft-writer-agent", message };
  }
  // Whoever rewrites one passage has no title to give.
  const kept = { title: draft.title || (isFilledText(title) ? title : ""), text };
  return { ...draft, ...kept, ...(isCorrected === true && { isCorrected }) };
}

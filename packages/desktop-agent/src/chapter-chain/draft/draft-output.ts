import { isFilledText, parseJson, recordOf } from "@tessary/shared-contracts";
import { z } from "zod";
import type { NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { extractJson } from "../../model-calls/extract-json";
import { DRAFT_KEY } from "../artifact-keys";
import { readRevisionIntent } from "./revision-directive";

const MEMBERS = ["title", "text", "wordCount", "chapterId", "passageText"] as const;

/** The chapter as its writer hands it in. Nobody throws a chapter away for what stands beside its text. */
export const draftOutputSchema = z
  .object({
    title: z.string().catch(""),
    text: z.string().catch(""),
    /** The model's own count. */
    wordCount: z.coerce.number().optional().catch(undefined),
    chapterId: z.string().optional().catch(undefined),
    /** Only this passage was rewritten. */
    passageText: z.string().optional().catch(undefined),
  })
  .refine(({ text, passageText = "" }) => text.trim() !== "" || passageText.trim() !== "", {
    error: "draft-writer 输出 text 与 passageText 均空——正文核心缺失（段落级改稿时 passageText 必填）",
  });
export type DraftOutput = z.infer<typeof draftOutputSchema>;

/** Throws when the reply is no draft. */
export function parseDraftOutput(content: string, { artifacts }: RunSnapshot): NodeResult {
  const json = extractJson(content);
  const reply = parseJson(json) ?? readBrokenReply(json) ?? JSON.parse(json);
  const { title, ...draft } = draftOutputSchema.parse(reply);
  const former = recordOf(artifacts[DRAFT_KEY]);
  const isPassage = !!draft.passageText && readRevisionIntent(artifacts.revision_intent)?.scope !== undefined;
  const titled = { title: title || (isFilledText(former?.title) ? former.title : ""), ...draft };
  if (isPassage) return { stateKey: DRAFT_KEY, artifact: besideFormerText(titled, former) };
  const { passageText = "", ...chapter } = titled;
  if (chapter.text.trim()) return { stateKey: DRAFT_KEY, artifact: chapter };
  // Nobody asked for a passage. A first draft is the chapter, in the wrong place; of a later one the rest is missing.
  if (isFilledText(former?.text)) throw new Error("要改的是整章，正文要完整地放在 text 里");
  return { stateKey: DRAFT_KEY, artifact: { ...chapter, text: passageText } };
}

/** In characters. A refusal, a question or a remark is shorter. */
const SHORTEST_CHAPTER = 800;

/** For a model that hands in its chapter as such, however often it is asked for JSON. */
export function readPlainChapter(reply: string): NodeResult | undefined {
  const text = reply.trim();
  if (text.includes("{") || text.replace(/\s/g, "").length < SHORTEST_CHAPTER) return undefined;
  return { stateKey: DRAFT_KEY, artifact: { title: "", text } };
}

/**
 * Prose is full of quotation marks and line breaks, and a model forgets to escape them. Each member then reaches to the
 * next one that is known, and the last to the closing brace. Undefined for a reply that breaks off: its end is missing.
 */
function readBrokenReply(json: string): Record<string, string> | undefined {
  const end = json.trimEnd().length - 1;
  if (json[end] !== "}") return undefined;
  const keys = [...json.matchAll(new RegExp(`[{,]\\s*"(${MEMBERS.join("|")})"\\s*:`, "g"))];
  if (keys.length === 0) return undefined;
  const members = keys.map((key, at) => {
    const value = json.slice(key.index + key[0].length, keys[at + 1]?.index ?? end);
    return [key[1], unquoted(value.trim().replace(/,$/, ""))];
  });
  return Object.fromEntries(members);
}

const ESCAPED: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "", b: "", f: "" };

function unquoted(value: string): string {
  return value
    .trim()
    .replace(/^"|"$/g, "")
    .replace(/\\(?:u([0-9a-fA-F]{4})|(.))/gs, (_, code?: string, sign = "") =>
      code ? String.fromCharCode(Number.parseInt(code, 16)) : (ESCAPED[sign] ?? sign),
    );
}

/** The chapter stays as it was until the revision guard has let the passage in. */
function besideFormerText(draft: DraftOutput, former: Readonly<Record<string, unknown>> = {}): Record<string, unknown> {
  const { text, isCorrected } = former;
  if (!isFilledText(text)) {
    const message = "段落级改稿但无 previousText（draft.initial.text 缺），无法保改前整章——请重试";
    return { error: true, nodeId: "draft-writer-agent", message };
  }
  return { ...draft, text, ...(isCorrected === true && { isCorrected }) };
}

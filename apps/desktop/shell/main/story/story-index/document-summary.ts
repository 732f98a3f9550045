import { generateText } from "@tessary/model-protocols";
import type { ResolvedModel } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { Logger } from "../../ground/logging/process-logger";
import type { StoredEntry } from "./write-entry";

const SUMMARY_TIMEOUT_MS = 30_000;

const DOC_SUMMARY_PROMPT =
  "请阅读下面这份写作参考资料文档，然后用中文写一句 50-100 字的简述，" +
  "概括它是什么、核心内容讲什么，让读者不用读全文就能判断这份文档是否与自己的需求相关。" +
  "直接输出简述文字本身：不要标题、不要引号、不要任何前后缀，保持一行。";

/** All three are null when a document has none. */
export interface DocumentSummary {
  text: string | null;
  source: "curated" | "generated" | null;
  /** Of the text that is summed up. */
  hash: string | null;
}

export interface DocumentToSummarise {
  /** The author's own summary. */
  curated: string | undefined;
  body: string;
  stored: Pick<StoredEntry, "summaryText" | "summarySource" | "summaryHash"> | undefined;
  resolveModel: () => Promise<ResolvedModel | undefined>;
  /** Begins each log entry. */
  logLabel: string;
  log: Logger;
}

const NO_SUMMARY: DocumentSummary = { text: null, source: null, hash: null };

/** The author's own summary, else the model's, which is asked once for each version of the text. Never fails. */
export async function resolveDocSummary(document: DocumentToSummarise): Promise<DocumentSummary> {
  const { curated, body, stored, resolveModel, logLabel, log } = document;
  const hash = hashOf(body);
  if (curated) return { text: curated, source: "curated", hash };
  if (stored?.summarySource === "generated" && stored.summaryHash === hash && stored.summaryText) {
    return { text: stored.summaryText, source: "generated", hash };
  }
  if (body.trim() === "") return NO_SUMMARY;
  try {
    const model = await resolveModel();
    if (!model) return NO_SUMMARY;
    const text = await defaultGenerateSummary(model, body);
    if (text) return { text, source: "generated", hash };
    log.warn(`${logLabel}: summary generate returned empty text - summary columns left empty`);
  } catch (err) {
    log.warn({ err }, `${logLabel}: summary generate failed - summary columns left empty`);
  }
  return NO_SUMMARY;
}

async function defaultGenerateSummary(model: ResolvedModel, body: string): Promise<string> {
  const messages = [{ role: "user" as const, content: `${DOC_SUMMARY_PROMPT}\n\n${body}` }];
  const request = { model: model.modelId, messages, taskType: "doc-summary" };
  const { text } = await generateText(model, request, { signal: AbortSignal.timeout(SUMMARY_TIMEOUT_MS) });
  return text.replace(/\s*[\r\n]\s*/g, " ").trim();
}

/** What a document is, in a few words: a second way to find it, beside what it says. */
export function buildIdentityText(name: string, type: string, summary: string | null): string {
  return [name, type, summary ?? ""].filter((part) => part.trim() !== "").join("\n");
}

import { characterBoundary, isFilledText, isRecord, listOf, recordOf, textsIn } from "@tessary/shared-contracts";
import { errorText } from "../../locales/error-text";
import { nameOf } from "../../locales/name-of";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import { baseName } from "../../store/project/project-paths";
import { hasFailed } from "./tool-label";

/** A tool's result as it lies in a message. Older messages name the tool by `toolId`. */
export interface ToolResultView {
  toolName?: string;
  toolId?: string;
  toolCallId?: string;
  output?: unknown;
  metadata?: unknown;
}

/** What a chapter run reports about itself, as far as it can be told from its shape. */
export interface ChapterRunSummaryLike extends Record<string, unknown> {
  status: string;
  errors: unknown[];
}

const MAX_SUMMARY_LENGTH = 60;

/** What a tool answers a model that has called it the wrong way: it names the parameters, for the next try. */
const MISUSE =
  /must be an? (?:string|object|array|number|boolean)\b|Invalid (?:input|option)|无效(?:输入|选项)|(?:参数|格式)无效|更新已跳过：|^未提供任何|^\w+ is missing |^tool "\w+" not found|^Skill "[^"]*" was not found/;

export function toolIdOf({ toolName, toolId }: ToolResultView): string {
  return toolName ?? toolId ?? "";
}

export function isChapterRunSummaryLike(value: unknown): value is ChapterRunSummaryLike {
  return isRecord(value) && typeof value.status === "string" && Array.isArray(value.errors);
}

/** One line that tells what the call was about. */
export function toolSummary(result: ToolResultView, t: Lookup): string | undefined {
  const metadata = recordOf(result.metadata) ?? {};
  const { paths, count } = metadata;
  return (
    chapterRunSummary(result, t) ||
    namedTarget(metadata, t) ||
    fileName(listOf(paths)[0]) ||
    (typeof count === "number" ? String(count) : undefined)
  );
}

/** What a chapter run tells of itself; undefined for all other calls. */
export function chapterRunOf(result: ToolResultView): ChapterRunSummaryLike | undefined {
  const summary = toolIdOf(result) === "write_chapter" ? recordOf(result.metadata)?.summary : undefined;
  return isChapterRunSummaryLike(summary) ? summary : undefined;
}

/** What a tool has answered, for the author: a chapter run's own report is written for the leader. */
export function answerText(result: ToolResultView, t: Lookup): string {
  const run = chapterRunOf(result);
  if (!run) return refusalText(result, t);
  return [toolSummary(result, t), chapterRunReasons(run, t)].filter(isFilledText).join("\n");
}

/** What a call has answered that is no chapter run. One that has failed tells the leader so in codes. */
export function refusalText(result: ToolResultView, t: Lookup): string {
  const output = isFilledText(result.output) ? result.output : "";
  if (toolIdOf(result) !== "write_chapter" && !hasFailed(result)) {
    return toldText(output, t, "chapter.") ?? toldText(output, t, "call.") ?? output;
  }
  const reason = output.replace(/^\s*Error:\s*/, "");
  return MISUSE.test(reason) ? t("agent.toolMisused") : errorText(reason, t);
}

/** Why it ended as it did. */
export const chapterRunReasons = ({ routeDecision, errors }: ChapterRunSummaryLike, t: Lookup): string =>
  [...new Set(textsIn([recordOf(routeDecision)?.reason, ...textsIn(errors)]).map((why) => errorText(why, t)))]
    .filter(isFilledText)
    .join("\n");

function chapterRunSummary(result: ToolResultView, t: Lookup): string | undefined {
  const run = chapterRunOf(result);
  if (!run) return undefined;
  const { draftTitle, reviewVerdict, routeDecision, draftWordCount, draftText } = run;
  // A chapter may be accepted with faults that a reviewer has found.
  const verdict = recordOf(routeDecision)?.decision ?? reviewVerdict;
  const length = draftWordCount ?? (isFilledText(draftText) ? draftText.replace(/\s/g, "").length : undefined);
  return [
    draftTitle,
    isFilledText(verdict) ? nameOf(verdict, t) : undefined,
    typeof length === "number" ? t("chain.prose.words", { n: length }) : undefined,
  ]
    .filter(isFilledText)
    .join(" · ");
}

/** The first value that is there at all decides; when it is empty, nothing is named. */
function namedTarget(metadata: Record<string, unknown>, t: Lookup): string | undefined {
  const { summary, fileName: name, filePath, chapterId, field, query } = metadata;
  const named =
    (isFilledText(summary) ? shortened(withoutCodes(summary, t)) : undefined) ??
    fileName(name) ??
    fileName(filePath) ??
    chapterId ??
    field ??
    (typeof query === "string" ? `"${query}"` : undefined);
  return typeof named === "string" ? named : undefined;
}

/** The leader also notes by which operations a document was changed: "settings/灯塔.md · replace_span×2". */
const withoutCodes = (summary: string, t: Lookup): string =>
  toldText(summary, t, "call.") ?? summary.replace(/( · [a-z_]+(×\d+)?)+$/, "");

function shortened(summary: string): string {
  return summary.length > MAX_SUMMARY_LENGTH
    ? `${summary.slice(0, characterBoundary(summary, MAX_SUMMARY_LENGTH))}…`
    : summary;
}

function fileName(path: unknown): string | undefined {
  return isFilledText(path) ? baseName(path) : undefined;
}

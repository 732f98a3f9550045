import { characterBoundary, isFilledText, isRecord, listOf, recordOf } from "@tessary/shared-contracts";
import { baseName } from "../../store/project/project-paths";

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

export function toolIdOf({ toolName, toolId }: ToolResultView): string {
  return toolName ?? toolId ?? "";
}

export function isChapterRunSummaryLike(value: unknown): value is ChapterRunSummaryLike {
  return isRecord(value) && typeof value.status === "string" && Array.isArray(value.errors);
}

/** One line that tells what the call was about. */
export function toolSummary(result: ToolResultView): string | undefined {
  const metadata = recordOf(result.metadata) ?? {};
  const { paths, count } = metadata;
  return (
    (toolIdOf(result) === "write_chapter" ? chapterRunSummary(metadata) : undefined) ||
    namedTarget(metadata) ||
    fileName(listOf(paths)[0]) ||
    (typeof count === "number" ? String(count) : undefined)
  );
}

function chapterRunSummary({ summary, data, chapterId }: Record<string, unknown>): string | undefined {
  if (!isChapterRunSummaryLike(summary)) return undefined;
  const { reviewVerdict, routeDecision, draftWordCount } = summary;
  return [
    [recordOf(data)?.chapterId, chapterId].find((id) => typeof id === "string"),
    reviewVerdict ?? recordOf(routeDecision)?.decision,
    typeof draftWordCount === "number" ? `${draftWordCount} 字` : undefined,
  ]
    .filter(isFilledText)
    .join(" · ");
}

/** The first value that is there at all decides; when it is empty, nothing is named. */
function namedTarget(metadata: Record<string, unknown>): string | undefined {
  const { summary, fileName: name, filePath, chapterId, field, query } = metadata;
  const named =
    (isFilledText(summary) ? shortened(summary) : undefined) ??
    fileName(name) ??
    fileName(filePath) ??
    chapterId ??
    field ??
    (typeof query === "string" ? `"${query}"` : undefined);
  return typeof named === "string" ? named : undefined;
}

function shortened(summary: string): string {
  return summary.length > MAX_SUMMARY_LENGTH
    ? `${summary.slice(0, characterBoundary(summary, MAX_SUMMARY_LENGTH))}…`
    : summary;
}

function fileName(path: unknown): string | undefined {
  return isFilledText(path) ? baseName(path) : undefined;
}

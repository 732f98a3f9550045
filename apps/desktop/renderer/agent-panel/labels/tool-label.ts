import { recordOf } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import { textOr } from "./text-or";
import type { ToolResultView } from "./tool-summary";
import { FALLBACK, TOOL_META, type ToolPresentation } from "./tool-table";

export function toolPresentation(toolId: string): ToolPresentation {
  return TOOL_META.get(toolId) ?? FALLBACK;
}

export function toolLabel(toolId: string, t: Lookup): string {
  return textOr(toolId, TOOL_META.get(toolId)?.i18nKey, t);
}

/** Whatever a tool has refused, or could not do. */
export const hasFailed = ({ metadata, output }: ToolResultView): boolean =>
  recordOf(metadata)?.ok === false || isToolErrorOutput(output);

/** A failed call's output begins with the word "error", that of a chapter's run with its status. */
export function isToolErrorOutput(output: unknown): boolean {
  return typeof output === "string" && /^\s*(status: )?error(?!\w)/i.test(output);
}

import { isFilledText, recordOf } from "@tessary/shared-contracts";
import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { textOr } from "./text-or";
import type { ToolResultView } from "./tool-summary";
import { TOOL_ICONS } from "./tool-table";

export const toolIcon = (toolId: string): IconName => TOOL_ICONS.get(toolId) ?? "build";

export const toolLabel = (toolId: string, t: Lookup): string => textOr(toolId, `agent.tool.${toolId}`, t);

/** Whatever a tool has refused, or could not do. */
export function hasFailed({ metadata, output }: ToolResultView): boolean {
  const { ok, error, blocked } = recordOf(metadata) ?? {};
  return ok === false || isFilledText(error) || blocked === true || isToolErrorOutput(output);
}

/** A failed call's output begins with the word "error", that of a chapter's run with its status. */
export function isToolErrorOutput(output: unknown): boolean {
  return typeof output === "string" && /^\s*(status: )?error(?!\w)/i.test(output);
}

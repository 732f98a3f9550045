/*
 * Decides by which card each tool result is shown and groups the results accordingly. `cardOf`
 * asks its questions in a fixed order and the first match wins; `sortResults` applies it to a
 * whole step. Results with the card "none" end up in no group.
 */
import { recordOf } from "@tessary/shared-contracts";
import {
  dispatchDraftBadgeKey,
  extractAuthorProfilePatch,
  extractReaderAuditFindings,
  extractSettingMdPatch,
} from "../cards/result-contents";
import { hasFailed } from "../labels/tool-label";
import { type ToolResultView, toolIdOf } from "../labels/tool-summary";
import { REVIEWED_TOOLS } from "../labels/tool-table";

/** The card that a result is shown by. "step": a plain line. */
export type ResultCard = "none" | "draft" | "findings" | "setting-patch" | "profile-patch" | "diff" | "step";

const BRIEF_TOOLS: readonly string[] = ["creative_brief_update", "creative_preferences_update"];

export function cardOf(result: ToolResultView): ResultCard {
  const toolId = toolIdOf(result);
  const { ok, type } = recordOf(result.metadata) ?? {};
  // A missing `ok` counts as success. Only an explicit false goes on, to end as a step.
  if (toolId === "present_result" && ok !== false) return "none";
  if (dispatchDraftBadgeKey(result)) return "draft";
  if (extractReaderAuditFindings(result.metadata)?.items.length) return "findings";
  if (extractSettingMdPatch(result.metadata)) return "setting-patch";
  // Reached only when the metadata held no usable patch; without this line such a result could
  // still pass for a diff.
  if (toolId === "setting_md_update") return "step";
  if (BRIEF_TOOLS.includes(toolId) && type !== "field_patch") return "step";
  if (extractAuthorProfilePatch(result.metadata)) return "profile-patch";
  return REVIEWED_TOOLS.has(toolId) && !hasFailed(result) ? "diff" : "step";
}

/** The results by their card, in order. A patch that waits for the author is shown beside the composer instead. */
export function sortResults(results: readonly ToolResultView[], waits: (result: ToolResultView) => boolean) {
  // Filtering keeps the order and the very same objects, which `ToolMessage` relies on to find
  // their statuses.
  const of = (card: ResultCard) => results.filter((result) => cardOf(result) === card);
  const isAnswered = (result: ToolResultView) => !waits(result);
  return {
    drafts: of("draft"),
    findings: of("findings"),
    settingPatches: of("setting-patch").filter(isAnswered),
    profilePatches: of("profile-patch").filter(isAnswered),
    diffs: of("diff"),
    steps: of("step"),
  };
}

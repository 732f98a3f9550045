/*
 * Finds out from the model settings which task slots have thinking turned on, and gives each of
 * them the same token factor for the cost estimate. A slot that is absent from the result counts
 * as not thinking.
 */
import { assignmentThinkingControl } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ModelSettings } from "../../models/model-settings/model-config";
import { DECON_THINKING_TOKEN_FACTOR, type DeconEstimateInput, type DeconTaskSlot } from "./jobs/cost-estimate";

const SLOTS: readonly DeconTaskSlot[] = ["extraction", "review-judge", "writer-draft"];

/** By slot, for those whose model was told to think. */
export function resolveDeconThinkingFactors(
  { readModelConfig }: Pick<ModelSettings, "readModelConfig">,
  log: Logger,
): NonNullable<DeconEstimateInput["thinkingBySlot"]> {
  try {
    const { taskModels } = readModelConfig();
    const thinking = SLOTS.filter((slot) => {
      const control = assignmentThinkingControl(taskModels?.[slot]);
      // A slot drops out in two ways: it has no thinking control, or its level is "off".
      return control !== undefined && control.level !== "off";
    });
    return Object.fromEntries(thinking.map((slot) => [slot, DECON_THINKING_TOKEN_FACTOR]));
  } catch (error) {
    const message = "decon:create thinking factor resolution failed (estimate falls back to zero-thinking basis)";
    log.warn({ err: errorMessage(error) }, message);
    // Unreadable settings only make the estimate lower; the error is logged and does not reach the
    // caller.
    return {};
  }
}

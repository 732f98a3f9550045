import type { RedactedModelConfig } from "@tessary/shared-contracts";
import { modelDisplayName } from "../../agent-panel/labels/model-label";
import type { ChainRunState } from "../../agent-panel/records";

export interface ModelChipView {
  name: string;
  /** The model that failed, when another one had to take over. */
  fallbackFrom: string | null;
  reason: string | null;
}

/** Which model writes: the one that took over last, else the one chosen for drafts. */
export function modelChipView(
  run: Pick<ChainRunState, "modelSwitch"> | undefined,
  modelConfig: RedactedModelConfig | undefined,
): ModelChipView | undefined {
  if (run?.modelSwitch) {
    const { from, to, reason } = run.modelSwitch;
    const [name, fallbackFrom] = [to, from].map((model) => modelDisplayName(modelConfig, model));
    return { name: name ?? "", fallbackFrom: fallbackFrom ?? "", reason };
  }
  const assigned = modelConfig?.taskModels?.["writer-draft"];
  return assigned && { name: modelDisplayName(modelConfig, assigned), fallbackFrom: null, reason: null };
}

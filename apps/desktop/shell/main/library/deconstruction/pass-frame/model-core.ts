import type { ModelGateway } from "../../../models/model-gateway/model-gateway";
import { generateSlotText, type SlotText } from "../../../models/model-gateway/slot-text";
import type { DeconTaskSlot } from "../jobs/cost-estimate";

export interface DeconGenerationInput {
  slot: DeconTaskSlot;
  system?: string;
  user: string;
  maxTokens?: number;
}

export type GenerateDecon = (input: DeconGenerationInput) => Promise<SlotText>;

export interface DeconModelCore {
  generateText: GenerateDecon;
}

export const DECON_DEFAULT_MAX_TOKENS = 8192;
/** What is read out of a text must not change from call to call; what is written for the author may. */
const TEMPERATURE_BY_SLOT: Record<DeconTaskSlot, number> = { extraction: 0, "review-judge": 0.2, "writer-draft": 0.3 };

export type DeconModelCores = ReturnType<typeof createDeconModelCores>;

/** Through which every question about a novel reaches a model. Empty until the start of the application fills it. */
export function createDeconModelCores(modelGateway: Pick<ModelGateway, "handleGenerateText">) {
  let installed: DeconModelCore | undefined;
  const generateDecon: GenerateDecon = ({ maxTokens = DECON_DEFAULT_MAX_TOKENS, ...input }) =>
    generateSlotText(modelGateway, { ...input, maxTokens, temperature: TEMPERATURE_BY_SLOT[input.slot] });
  return {
    getDeconLlmCore: () => installed,
    installDeconLlmCore(core: DeconModelCore): void {
      installed = core;
    },
    installDeconLlmCoreProduction(): void {
      installed = { generateText: generateDecon };
    },
  };
}

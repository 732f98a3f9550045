import type { ModelGateway } from "../../../models/model-gateway/model-gateway";
import { generateSlotText, type SlotText } from "../../../models/model-gateway/slot-text";

export interface MaterialTextRequest {
  system?: string;
  user: string;
  maxTokens?: number;
}

/** The one way in which the ingestion of materials asks a model. A failed call throws. */
export type GenerateMaterialText = (request: MaterialTextRequest) => Promise<SlotText>;

/** Enough for a choice of lines. */
const MATERIAL_FALLBACK_MAX_TOKENS = 4096;

export const generateChapterFallback = (
  modelGateway: Pick<ModelGateway, "handleGenerateText">,
  { system, user, maxTokens = MATERIAL_FALLBACK_MAX_TOKENS }: MaterialTextRequest,
): Promise<SlotText> => generateSlotText(modelGateway, { slot: "extraction", system, user, maxTokens, temperature: 0 });

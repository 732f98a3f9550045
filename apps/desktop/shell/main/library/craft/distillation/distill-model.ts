/*
 * Hands a distillation's request to the model gateway, with the temperature set by the slot and a
 * token limit filled in where none is given.
 */
import type { ModelGateway } from "../../../models/model-gateway/model-gateway";
import { generateSlotText, type SlotText } from "../../../models/model-gateway/slot-text";

export interface DistillTextRequest {
  slot: keyof typeof TEMPERATURE_BY_SLOT;
  system: string;
  user: string;
  maxTokens?: number;
}

/** The one way in which a distillation asks a model. A failed call throws. */
export type GenerateDistillText = (request: DistillTextRequest) => Promise<SlotText>;

const TEMPERATURE_BY_SLOT = { extraction: 0, "review-judge": 0.2 } as const;
const CRAFT_DISTILL_DEFAULT_MAX_TOKENS = 8192;

/**
 * The temperature is written last, so a request cannot bring its own: extraction gets 0 and
 * review-judge 0.2.
 */
export const generateCraftDistill = (
  modelGateway: Pick<ModelGateway, "handleGenerateText">,
  { maxTokens = CRAFT_DISTILL_DEFAULT_MAX_TOKENS, ...request }: DistillTextRequest,
): Promise<SlotText> =>
  generateSlotText(modelGateway, { ...request, maxTokens, temperature: TEMPERATURE_BY_SLOT[request.slot] });

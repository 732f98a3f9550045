import { AUTOMATIC_MODEL, assignmentCallOptions, resolveTaskModel } from "@tessary/desktop-agent";
import type { TaskModelSlot, TextGenerationResponse } from "@tessary/shared-contracts";
import type { ModelGateway } from "./model-gateway";

export interface SlotTextRequest {
  /** Also under which the call is booked. */
  slot: TaskModelSlot;
  system?: string;
  user: string;
  maxTokens: number;
  temperature?: number;
}

export interface SlotText {
  /** Empty where the model said nothing. */
  text: string;
  /** "length": the text was cut off at `maxTokens`. */
  finishReason?: TextGenerationResponse["finishReason"];
  usage?: TextGenerationResponse["usage"];
}

/** One text from the model that the author gave to a kind of work. Fails as the gateway does. */
export async function generateSlotText(
  modelGateway: Pick<ModelGateway, "handleGenerateText">,
  { slot, system, user, maxTokens, temperature }: SlotTextRequest,
): Promise<SlotText> {
  const { modelRef: ref = AUTOMATIC_MODEL, thinking, fallbacks } = assignmentCallOptions(resolveTaskModel(slot));
  const {
    text = "",
    finishReason,
    usage,
  } = await modelGateway.handleGenerateText({
    ref,
    request: {
      model: ref.modelId,
      messages: [...(system ? [{ role: "system" as const, content: system }] : []), { role: "user", content: user }],
      temperature,
      maxTokens,
      taskType: slot,
      thinking,
    },
    ...(fallbacks && { fallbacks: [...fallbacks] }),
  });
  return { text, finishReason, usage };
}

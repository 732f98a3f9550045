import { ProtocolContextOverflowError, ProtocolHttpError, StreamInterruptedError } from "@tessary/model-protocols";
import type {
  ConversationRequest,
  GenerationMessage,
  ResolvedModel,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import { recordOf } from "@tessary/shared-contracts";
import { type AttemptContext, runAttempt } from "./run-attempt";
import type { TextCallNeeds } from "./text-call";

/** With which providers refuse a request for a picture in it. */
const PICTURE_REFUSALS: ReadonlySet<number> = new Set([400, 413, 415, 422]);

/**
 * Asks one model. `messages` are those of the request as the model can take them. An agent sends its whole history each
 * time, so that one picture which the provider refuses would end the conversation: it is then sent in words.
 */
export async function askWithPictures(
  model: ResolvedModel,
  request: ConversationRequest,
  messages: GenerationMessage[],
  context: AttemptContext,
  { imageParts, refusedPictures }: Pick<TextCallNeeds, "imageParts" | "refusedPictures">,
): Promise<TextGenerationResponse> {
  const hasPictures = model.vision && messages !== request.messages;
  const pictures = hasPictures ? picturesOf(model, request) : "";
  const askInWords = async () => {
    const blind = { ...model, vision: undefined };
    const inWords = await imageParts.resolveImageParts(request.messages, blind, context.signal);
    return runAttempt(model, { ...request, messages: inWords }, context);
  };
  if (refusedPictures.has(pictures)) return askInWords();
  try {
    return await runAttempt(model, { ...request, messages }, context);
  } catch (error) {
    if (!hasPictures || !mayBeAboutPictures(error)) throw error;
    const answer = await askInWords();
    // Only now is it certain that the pictures were to blame.
    refusedPictures.add(pictures);
    return answer;
  }
}

function picturesOf({ keyId, modelId }: ResolvedModel, { messages }: ConversationRequest): string {
  const parts: unknown[] = messages.flatMap(({ content }) => (typeof content === "string" ? [] : content));
  return JSON.stringify([keyId, modelId, ...parts.filter((part) => recordOf(part)?.type === "image")]);
}

function mayBeAboutPictures(error: unknown): boolean {
  if (error instanceof StreamInterruptedError || error instanceof ProtocolContextOverflowError) return false;
  return error instanceof ProtocolHttpError && PICTURE_REFUSALS.has(error.status);
}

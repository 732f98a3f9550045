import { generateText, generateTextStream } from "@tessary/model-protocols";
import type { ResolvedModel, TextGenerationRequest } from "@tessary/shared-contracts";
import { setGenerateTextFn } from "../../packages/desktop-agent/src/model-calls/generate";

/** Agents of this process ask the model server over real HTTP, without the gateway in between. */
export function letAgentsAsk({ address: baseUrl }: { address: string }): void {
  const protocol = "openai-compatible";
  const model: ResolvedModel = { keyId: "k", modelId: "m", protocol, baseUrl, apiKey: "s", capability: "text" };
  setGenerateTextFn((payload, signal, { onDelta } = {}) => {
    // There are no pictures here, which only the gateway could read.
    const request = payload.request as TextGenerationRequest;
    return onDelta ? generateTextStream(model, request, { signal }, onDelta) : generateText(model, request, { signal });
  });
}

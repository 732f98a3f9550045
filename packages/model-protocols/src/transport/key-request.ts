import type { ModelProtocol, ResolvedModel } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { normalizeBaseUrl } from "./base-address";
import type { HttpRequest } from "./http-requests";
import { keyHeaders, type RequestHeaders } from "./request-headers";

export interface KeyRequest extends HttpRequest {
  headers: RequestHeaders;
}

/** A request to an endpoint of the model's key. */
export function keyRequest(
  protocol: ModelProtocol,
  model: ResolvedModel,
  path: string,
  { signal }: CallContext,
): KeyRequest {
  return {
    url: normalizeBaseUrl(model.baseUrl) + path,
    headers: keyHeaders(protocol, model),
    connection: model,
    signal,
  };
}

/** Images, embeddings and reranking speak the OpenAI protocol whatever the key's own is. */
export function openAiRequest(model: ResolvedModel, path: string, context: CallContext): KeyRequest {
  return keyRequest("openai-compatible", model, path, context);
}

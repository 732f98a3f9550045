import type { ResolvedModel } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { normalizeBaseUrl } from "../transport/base-address";
import { connectionsFor } from "../transport/connections";
import type { HttpRequest } from "../transport/http-requests";
import { keyHeaders } from "../transport/request-headers";

/** A request to an OpenAI-style endpoint of the model's key. Such endpoints take a bearer credential from every key. */
export function openAiRequest(model: ResolvedModel, path: string, { signal }: CallContext): HttpRequest {
  return {
    url: normalizeBaseUrl(model.baseUrl) + path,
    headers: keyHeaders("openai-compatible", model),
    dispatcher: connectionsFor(model),
    signal,
  };
}

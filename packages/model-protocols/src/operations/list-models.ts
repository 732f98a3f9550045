import { type ListedModel, type ModelProtocol, resolveModelInfo } from "@tessary/shared-contracts";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { normalizeBaseUrl, withoutTrailingSlashes } from "../transport/base-address";
import { getJson } from "../transport/http-requests";
import { listField, textField } from "../transport/read-reply";
import { keyHeaders } from "../transport/request-headers";

/** A key as the settings form holds it, perhaps not saved yet. */
export interface ModelListRequest {
  protocol: Exclude<ModelProtocol, "antigravity-cli">;
  baseUrl: string;
  apiKey: string;
  headers?: Record<string, string>;
  /** Accepts any certificate. */
  insecure?: boolean;
  signal?: AbortSignal;
}

/** The models that a key can use, in the provider's order. */
export async function listModels(request: ModelListRequest): Promise<ListedModel[]> {
  const reply = await getModelList(request);
  return (listField(reply, "data") ?? []).flatMap((entry) => {
    const id = textField(entry, "id");
    if (!id) return [];
    const { capability, alias } = resolveModelInfo(id);
    return [{ id, capability, alias }];
  });
}

async function getModelList(request: ModelListRequest): Promise<unknown> {
  const get = (url: string, protocol: ModelProtocol) =>
    getJson({
      url,
      headers: keyHeaders(protocol, { apiKey: request.apiKey, customHeaders: request.headers }),
      connection: { verifySsl: request.insecure },
      signal: request.signal,
    });
  try {
    return await get(`${normalizeBaseUrl(request.baseUrl)}/models`, request.protocol);
  } catch (error) {
    const rootList = deepSeekAnthropicModelsFallbackUrl(request);
    if (!rootList || !(error instanceof ProtocolHttpError) || error.status !== 404) throw error;
    return get(rootList, "openai-compatible");
  }
}

/** Providers that serve the Anthropic protocol below "/anthropic" list their models at the root, in the OpenAI way. */
function deepSeekAnthropicModelsFallbackUrl({ protocol, baseUrl }: ModelListRequest): string | undefined {
  const root = withoutTrailingSlashes(baseUrl).replace(/\/anthropic$/i, "");
  const isBelowRoot = protocol === "anthropic-compatible" && root !== withoutTrailingSlashes(baseUrl);
  return isBelowRoot ? `${root}/models` : undefined;
}

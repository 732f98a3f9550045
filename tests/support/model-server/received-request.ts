import type { IncomingHttpHeaders, IncomingMessage } from "node:http";

export type Endpoint = "chat" | "models" | "embeddings" | "images" | "rerank";

export interface ReceivedRequest {
  endpoint: Endpoint;
  protocol: "openai" | "anthropic";
  path: string;
  headers: IncomingHttpHeaders;
  body: RequestBody;
  /** The fields of an image edit, which comes as a form. */
  form?: FormData;
  /** System text and messages in one text, whatever the protocol: what a scripted reply can be chosen by. */
  prompt: string;
  /** The connection closed before the reply was complete, as when the client cancels. */
  abandoned: boolean;
}

/** The fields that tests look at; all others are there too. */
export interface RequestBody {
  model?: string;
  messages?: WireMessage[];
  system?: unknown;
  tools?: unknown[];
  max_tokens?: number;
  stream?: boolean;
  stream_options?: { include_usage?: boolean };
  input?: string | string[];
  dimensions?: number;
  query?: string;
  documents?: string[];
  top_n?: number;
  prompt?: string;
  n?: number;
  size?: string;
  [field: string]: unknown;
}

export interface WireMessage {
  role: string;
  content?: string | WireBlock[] | null;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
  [field: string]: unknown;
}

export interface WireBlock {
  type: string;
  text?: string;
  id?: string;
  name?: string;
  tool_use_id?: string;
  content?: unknown;
  [field: string]: unknown;
}

const endpoints: [ending: string, endpoint: Endpoint][] = [
  ["/chat/completions", "chat"],
  ["/messages", "chat"],
  ["/models", "models"],
  ["/embeddings", "embeddings"],
  ["/images/generations", "images"],
  ["/images/edits", "images"],
  ["/rerank", "rerank"],
];

/** Reads a request to its end. `undefined` for a path that no provider has. */
export async function receiveRequest(incoming: IncomingMessage): Promise<ReceivedRequest | undefined> {
  const path = (incoming.url ?? "/").split("?")[0] ?? "/";
  const endpoint = endpoints.find(([ending]) => path.endsWith(ending))?.[1];
  if (!endpoint) return undefined;
  const { headers } = incoming;
  const pieces: Uint8Array[] = [];
  for await (const piece of incoming) pieces.push(piece);
  const bytes = Buffer.concat(pieces);
  const contentType = headers["content-type"] ?? "";
  const isForm = contentType.startsWith("multipart/form-data");
  const body: RequestBody = isForm || bytes.length === 0 ? {} : JSON.parse(bytes.toString("utf8"));
  return {
    endpoint,
    protocol: path.endsWith("/messages") || headers["anthropic-version"] ? "anthropic" : "openai",
    path,
    headers,
    body,
    ...(isForm && { form: await new Response(bytes, { headers: { "content-type": contentType } }).formData() }),
    prompt: [body.system, ...(body.messages ?? []).map((message) => message.content)].map(plainText).join("\n").trim(),
    abandoned: false,
  };
}

export function plainText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((block: WireBlock) => block.text ?? plainText(block.content)).join("\n");
}

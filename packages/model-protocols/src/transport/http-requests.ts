import { parseJson, recordOf } from "@tessary/shared-contracts";
import { type BodyInit, type Dispatcher, type FormData, fetch, type Response } from "undici";
import { BODY_EXCERPT_CHARS, ProtocolHttpError } from "../failures/protocol-errors";
import { connectionsFor } from "./connections";
import { type EventHandler, SseFramer } from "./event-stream-framer";
import {
  mergeHeaders,
  type RequestHeaders,
  rejectPasswordInAddress,
  rejectUnsendableHeaders,
  withoutCredentials,
} from "./request-headers";

export interface HttpRequest {
  url: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** The connection pool; without one, certificates are verified. */
  dispatcher?: Dispatcher;
}

/** Sends any JSON value. The answer is the reply's JSON value, or undefined for a reply that is empty or no JSON. */
export async function postJson({ body, ...request }: HttpRequest & { body: unknown }): Promise<unknown> {
  const headers = mergeHeaders({ "content-type": "application/json" }, request.headers);
  return readReply(await send("POST", { ...request, headers }, JSON.stringify(body)));
}

export async function getJson(request: HttpRequest): Promise<unknown> {
  return readReply(await send("GET", request), (_reply, status) => httpErrorMessage(undefined, status));
}

/** The form must be undici's own: Node's `FormData` would go out as the text "[object FormData]". */
export async function postMultipart({ form, ...request }: HttpRequest & { form: FormData }): Promise<unknown> {
  return readReply(await send("POST", request, form));
}

/** Hands every event of the reply to `onEvent`, until the stream ends or the handler answers "stop". */
export async function postSse({
  body,
  onEvent,
  ...request
}: HttpRequest & { body: unknown; onEvent: EventHandler }): Promise<void> {
  const headers = mergeHeaders({ "content-type": "application/json", accept: "text/event-stream" }, request.headers);
  const { response, sentHeaders } = await send("POST", { ...request, headers }, JSON.stringify(body));
  if (!response.ok) throw await refusalOf(response, sentHeaders);
  if (!response.body) throw new ProtocolHttpError("Provider returned an empty SSE body", 502);

  const reader = response.body.getReader();
  const decoder = new TextDecoder();
  const framer = new SseFramer();
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      if (framer.push(decoder.decode(piece.value, { stream: true }), onEvent) === "stop") return;
    }
    framer.push(decoder.decode(), onEvent);
  } finally {
    // The outcome is settled: a connection that does not close in good order changes nothing.
    await reader.cancel().catch(() => undefined);
  }
}

export function httpErrorMessage(reply: unknown, status: number): string {
  const message = recordOf(recordOf(reply)?.error)?.message;
  return typeof message === "string" ? message : `Provider request failed with ${status}`;
}

interface Exchange {
  response: Response;
  sentHeaders: RequestHeaders;
}

async function send(method: string, request: HttpRequest, body?: BodyInit): Promise<Exchange> {
  const { url, signal, dispatcher = connectionsFor({}) } = request;
  const sentHeaders = mergeHeaders(request.headers);
  rejectUnsendableHeaders(sentHeaders);
  rejectPasswordInAddress(url);
  return { response: await fetch(url, { method, headers: sentHeaders, body, signal, dispatcher }), sentHeaders };
}

async function readReply({ response, sentHeaders }: Exchange, messageOf = httpErrorMessage): Promise<unknown> {
  if (!response.ok) throw await refusalOf(response, sentHeaders, messageOf);
  return parseJson(await response.text().catch(rejectAsFailedConnection));
}

/** The client says only "terminated" of a reply that breaks off. Nobody has read any of it, so it counts as none. */
function rejectAsFailedConnection(error: unknown): never {
  throw error instanceof TypeError ? new TypeError("fetch failed", { cause: error }) : error;
}

/** A body that breaks off must not hide the status that came before it. */
async function refusalOf(response: Response, sentHeaders: RequestHeaders, messageOf = httpErrorMessage) {
  const text = withoutCredentials(await response.text().catch(() => ""), sentHeaders);
  const message = messageOf(parseJson(text), response.status);
  return new ProtocolHttpError(message, response.status, text.slice(0, BODY_EXCERPT_CHARS));
}

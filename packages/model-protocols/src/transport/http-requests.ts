import { parseJson, recordOf } from "@tessary/shared-contracts";
import type { BodyInit, FormData, Response } from "undici";
import { BODY_EXCERPT_CHARS, ProtocolHttpError } from "../failures/protocol-errors";
import { connectionsFor, type KeyConnection, loadHttpClient } from "./connections";
import { type EventHandler, SseFramer } from "./event-stream-framer";
import { ANSWER_LIMIT_BYTES, readBody, tooLongAnswer } from "./read-body";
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
  /** What the key says of its connections; without it, certificates are verified. */
  connection?: KeyConnection;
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

interface StreamRequest extends HttpRequest {
  body: unknown;
  onEvent: EventHandler;
  /** Some servers know of no streams, and send the whole reply as one JSON object. */
  onWhole?: (reply: Record<string, unknown>) => void;
}

/** Hands every event of the reply to `onEvent`, until the stream ends or the handler answers "stop". */
export async function postSse({ body, onEvent, onWhole, ...request }: StreamRequest): Promise<void> {
  const headers = mergeHeaders({ "content-type": "application/json", accept: "text/event-stream" }, request.headers);
  const { response, sentHeaders } = await send("POST", { ...request, headers }, JSON.stringify(body));
  if (!response.ok) throw await refusalOf(response, sentHeaders);
  if (!response.body) throw new ProtocolHttpError("Provider returned an empty SSE body", 502);

  const reader = response.body.getReader();
  const decoder = new TextDecoder();
  const framer = new SseFramer();
  /** What has come, as long as no event has: what the reply is does not follow from its type. */
  let whole: string | undefined = "";
  const takeEvent: EventHandler = (event) => {
    whole = undefined;
    return onEvent(event);
  };
  let received = 0;
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      received += piece.value.length;
      if (received > ANSWER_LIMIT_BYTES) throw new ProtocolHttpError(tooLongAnswer, response.status);
      const text = decoder.decode(piece.value, { stream: true });
      if (whole !== undefined) whole += text;
      if (framer.push(text, takeEvent) === "stop") return;
    }
    if (framer.push(decoder.decode(), takeEvent) === "stop") return;
    framer.end(takeEvent);
    const reply = whole === undefined ? undefined : recordOf(parseJson(whole));
    if (reply) onWhole?.(reply);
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

/** An address that leads on and on is a circle. */
const MOST_REDIRECTS = 5;

/** Credentials and the author's text go along, so only the server that they are meant for may say where to. */
async function send(method: string, request: HttpRequest, body?: BodyInit): Promise<Exchange> {
  const { url, signal, connection = {} } = request;
  const sentHeaders = mergeHeaders(request.headers);
  rejectUnsendableHeaders(sentHeaders);
  rejectPasswordInAddress(url);
  const { fetch } = await loadHttpClient();
  const dispatcher = await connectionsFor(connection);
  const call = { method, headers: sentHeaders, body, signal, dispatcher, redirect: "manual" } as const;
  let response = await fetch(url, call);
  for (let count = 0; count < MOST_REDIRECTS; count++) {
    const next = redirectTarget(response);
    if (!next) break;
    await response.body?.cancel();
    if (next.origin !== new URL(url).origin) {
      const address = withoutCredentials(next.origin + next.pathname, sentHeaders);
      const advice = "Nothing was sent there. If you trust it, enter it as the address of the key.";
      throw new ProtocolHttpError(`Provider points to another server: ${address}. ${advice}`, response.status);
    }
    // Only this status asks for another kind of request.
    response = await fetch(next, response.status === 303 ? { ...call, method: "GET", body: undefined } : call);
  }
  return { response, sentHeaders };
}

const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

function redirectTarget({ status, headers, url }: Response): URL | undefined {
  const location = REDIRECTS.has(status) ? headers.get("location") : null;
  return location !== null && URL.canParse(location, url) ? new URL(location, url) : undefined;
}

async function readReply({ response, sentHeaders }: Exchange, messageOf = httpErrorMessage): Promise<unknown> {
  if (!response.ok) throw await refusalOf(response, sentHeaders, messageOf);
  const { bytes, isWhole } = await readBody(response, ANSWER_LIMIT_BYTES).catch(rejectAsFailedConnection);
  if (!isWhole) throw new ProtocolHttpError(tooLongAnswer, response.status);
  return parseJson(new TextDecoder().decode(bytes));
}

/** The client says only "terminated" of a reply that breaks off. Nobody has read any of it, so it counts as none. */
function rejectAsFailedConnection(error: unknown): never {
  throw error instanceof TypeError ? new TypeError("fetch failed", { cause: error }) : error;
}

/** More than enough for an explanation. */
const REFUSAL_LIMIT_BYTES = 64 * 1024;

/** A body that breaks off must not hide the status that came before it. */
async function refusalOf(response: Response, sentHeaders: RequestHeaders, messageOf = httpErrorMessage) {
  const nothing = { bytes: new Uint8Array(), isWhole: true };
  const { bytes, isWhole } = await readBody(response, REFUSAL_LIMIT_BYTES).catch(() => nothing);
  const text = withoutCredentials(new TextDecoder().decode(bytes), sentHeaders);
  const message = messageOf(parseJson(text), response.status) + (isWhole ? "" : " and an explanation of over 64 KB");
  return new ProtocolHttpError(message, response.status, text.slice(0, BODY_EXCERPT_CHARS), retryAfterMs(response));
}

/** The header gives seconds or a date. */
function retryAfterMs({ headers }: Response): number | undefined {
  const value = headers.get("retry-after");
  const ms = value && (Number(value) * 1000 || Date.parse(value) - Date.now());
  return ms && ms > 0 ? ms : undefined;
}

import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { anthropicMessagesReply, anthropicStreamError } from "./model-server/anthropic-messages";
import { openAiChatReply, openAiStreamError } from "./model-server/openai-chat";
import { type OwnAnswerOptions, ownAnswer } from "./model-server/own-answer";
import { plainPicture } from "./model-server/plain-picture";
import { type Endpoint, type ReceivedRequest, receiveRequest } from "./model-server/received-request";
import { httpRefusal, type JsonReply, parameterRefusal, refusalOfBadRequest } from "./model-server/refusals";
import {
  type BreakOff,
  deltasOf,
  firstCharacters,
  type ModelReply,
  type ScriptedReply,
} from "./model-server/scripted-reply";

export type { ReceivedRequest } from "./model-server/received-request";
export type { ModelReply, ScriptedReply } from "./model-server/scripted-reply";

export interface ModelServer {
  /** The base address of a key for either protocol. */
  readonly address: string;
  /** Every request in order of arrival, refused ones included. */
  readonly requests: ReceivedRequest[];
  /** Replies to the next chat requests, one each. */
  script(...replies: ScriptedReply[]): void;
  /** Replies to the next requests of any endpoint: a failing embedding call, a strange model list. */
  scriptFor(endpoint: Endpoint, ...replies: ScriptedReply[]): void;
  /** Chooses the reply to every request that none is scripted for. Without one, the server answers by itself. */
  answer(choose: (request: ReceivedRequest) => ScriptedReply | undefined): void;
  close(): Promise<void>;
}

/**
 * A provider on this machine's loopback that speaks the OpenAI and the Anthropic protocol over real HTTP.
 *
 * Embeddings, rerank, images and the model list answer by themselves. A chat request needs a scripted reply, and is
 * refused without one.
 */
export async function startModelServer(options: OwnAnswerOptions = {}): Promise<ModelServer> {
  const requests: ReceivedRequest[] = [];
  const scripts = new Map<Endpoint, ScriptedReply[]>();
  let choose: (request: ReceivedRequest) => ScriptedReply | undefined = () => undefined;

  const server = createServer(async (incoming, response) => {
    // A client may leave at any moment; its broken connection is no fault of the server.
    response.on("error", () => response.destroy());
    try {
      await serve(incoming, response);
    } catch (error) {
      if (response.headersSent || incoming.destroyed) response.destroy();
      else sendJson(response, { status: 400, body: { error: { message: String(error) } } });
    }
  });

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    if (incoming.url?.endsWith(".png")) {
      response.writeHead(200, { "content-type": "image/png" }).end(plainPicture(incoming.url));
      return;
    }
    const request = await receiveRequest(incoming);
    if (!request) {
      sendJson(response, { status: 404, body: { error: { message: `No such endpoint: ${incoming.url}` } } });
      return;
    }
    requests.push(request);
    response.on("close", () => {
      request.abandoned = !response.writableFinished;
    });
    const refusal = refusalOfBadRequest(request);
    const reply = refusal ? undefined : (scripts.get(request.endpoint)?.shift() ?? choose(request));
    if (reply === undefined) sendJson(response, refusal ?? ownAnswer(request, options));
    else await sendReply(request, response, reply);
  }

  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const { port } = server.address() as AddressInfo;

  const scriptFor = (endpoint: Endpoint, ...replies: ScriptedReply[]) => {
    scripts.set(endpoint, [...(scripts.get(endpoint) ?? []), ...replies]);
  };

  return {
    address: `http://127.0.0.1:${port}`,
    requests,
    script: (...replies) => scriptFor("chat", ...replies),
    scriptFor,
    answer: (chooser) => {
      choose = chooser;
    },
    close: () =>
      new Promise((closed) => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}

async function sendReply(request: ReceivedRequest, response: ServerResponse, reply: ScriptedReply): Promise<void> {
  if (typeof reply === "string") await sendModelReply(request, response, { text: reply });
  else if ("status" in reply) {
    if (reply.retryAfter) response.setHeader("retry-after", reply.retryAfter);
    sendJson(response, httpRefusal(request, reply.status, reply.message));
  } else if ("refuses" in reply) sendJson(response, parameterRefusal(request, reply));
  else if ("raw" in reply) {
    response.writeHead(200, { "content-type": reply.contentType ?? "application/json" }).end(reply.raw);
  } else if ("connection" in reply) {
    if (reply.connection === "reset") response.socket?.resetAndDestroy();
  } else await sendModelReply(request, response, reply);
}

async function sendModelReply(request: ReceivedRequest, response: ServerResponse, reply: ModelReply): Promise<void> {
  const { body, protocol, prompt } = request;
  const model = body.model ?? "";
  const said = reply.breakOff ? brokenOffText(reply, reply.breakOff) : reply;
  const wire =
    protocol === "anthropic"
      ? anthropicMessagesReply(said, model, prompt)
      : openAiChatReply(said, model, prompt, body.stream_options?.include_usage === true);
  const events = body.stream ? [...wire.opening, ...wire.deltas] : [JSON.stringify(wire.json)];
  if (body.stream && !reply.breakOff) events.push(...wire.closing);

  if (reply.firstByteAfterMs) await wait(reply.firstByteAfterMs);
  response.writeHead(200, { "content-type": body.stream ? "text/event-stream" : "application/json" });
  const last = events.length - 1;
  for (const [index, event] of events.entries()) {
    if (response.destroyed) return;
    if (index > 0 && reply.pauseMs) await wait(reply.pauseMs);
    const bytes = Buffer.from(event);
    const isCut = index === last && reply.breakOff?.how === "connection-lost";
    await write(response, isCut ? cutInsideCharacter(bytes) : bytes, reply.bytesPerWrite);
  }
  if (!reply.breakOff) response.end();
  else breakOff(request, response, reply.breakOff);
}

/** Only the text up to the break. A lost connection cuts through the character after it, which stands alone. */
function brokenOffText(reply: ModelReply, { afterCharacters, how }: BreakOff): ModelReply {
  const deltas = deltasOf(reply.text);
  const text = firstCharacters(deltas, afterCharacters);
  if (how === "connection-lost") text.push([...deltas.join("")][afterCharacters] ?? "");
  return { ...reply, toolCalls: [], text };
}

function breakOff({ protocol }: ReceivedRequest, response: ServerResponse, { how }: BreakOff): void {
  if (how === "stalled") return;
  if (how === "connection-lost") {
    response.destroy();
    return;
  }
  if (how === "ended-early") {
    response.end();
    return;
  }
  const streamError = protocol === "anthropic" ? anthropicStreamError : openAiStreamError;
  response.end(streamError(how.error, how.message ?? how.error));
}

/** The last character outside ASCII is the end of the text: its events close with ASCII alone. */
function cutInsideCharacter(bytes: Buffer): Buffer {
  const lastByte = bytes.findLastIndex((byte) => byte >= 0x80);
  return bytes.subarray(0, lastByte === -1 ? bytes.length / 2 : lastByte);
}

async function write(response: ServerResponse, bytes: Buffer, bytesPerWrite = bytes.length): Promise<void> {
  for (let at = 0; at < bytes.length; at += bytesPerWrite) {
    response.write(bytes.subarray(at, at + bytesPerWrite));
    // Lets each piece leave on its own: what is written in one turn travels as one.
    await new Promise(setImmediate);
  }
}

function sendJson(response: ServerResponse, { status, body }: JsonReply): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
}

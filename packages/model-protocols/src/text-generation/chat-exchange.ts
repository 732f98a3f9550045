import {
  errorMessage,
  type GenerationUsage,
  type ModelProtocol,
  type ResolvedModel,
  recordOf,
  type TextGenerationRequest,
} from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { type DeltaCallback, isDeltaCallbackError } from "../delta-callback";
import { abortErrorFromContext } from "../failures/error-causes";
import { errorInReply, tellsOfError } from "../failures/error-in-reply";
import { ProtocolHttpError, StreamInterruptedError } from "../failures/protocol-errors";
import { unfinishedUsage } from "../metering/unfinished-usage";
import { withAcceptedSampling } from "../request-limits/accepted-sampling";
import { createFirstEventGuard, streamWindowMs } from "../request-limits/stream-window";
import type { RequestBody } from "../thinking/thinking-controls";
import { postJson, postSse } from "../transport/http-requests";
import { keyRequest } from "../transport/key-request";
import { parseSseJson } from "../transport/read-reply";
import { startStreamLog } from "./stream-log";
import { StreamedAnswer } from "./streamed-answer";

export interface ChatProtocol {
  protocol: ModelProtocol;
  /** As failures name it. */
  name: string;
  path: string;
  /** What a stream must hold to be complete, as failures name it. */
  closingEvent: string;
  /** Data that ends a stream. */
  endMark?: string;
  /** Whether the first event of any kind shows that the provider is at work; else only a piece of the answer does. */
  beginsWithAnyEvent: boolean;
}

export interface ChatRequest {
  model: ResolvedModel;
  request: TextGenerationRequest;
  /** The most tokens that the answer may take; without it the provider decides. */
  cap?: number;
}

export interface ChatCall extends ChatRequest {
  context: CallContext;
}

/** Asks for the whole answer at once. */
export async function requestAnswer(
  { protocol, name, path }: ChatProtocol,
  { model, context }: ChatCall,
  body: RequestBody,
): Promise<Record<string, unknown>> {
  const endpoint = keyRequest(protocol, model, path, context);
  const post = (accepted: RequestBody) => loggingRefusal(endpoint.url, postJson({ ...endpoint, body: accepted }));
  const reply = recordOf(await withAcceptedSampling(model, body, post));
  if (!reply) throw new ProtocolHttpError("Provider answered with something other than a JSON object", 502);
  if (tellsOfError(reply)) throw errorInReply(name, JSON.stringify(reply), endpoint.headers);
  return reply;
}

/** Turns the events of a protocol into pieces of the answer. */
export interface AnswerReader {
  read(event: Record<string, unknown>): "stop" | undefined;
  /** Takes an answer that came in one piece. Fails when there is none in it. */
  readWhole(reply: Record<string, unknown>): void;
  /** What the answer took, as far as the provider has told. Most do at its end. */
  readonly usage: GenerationUsage | undefined;
  /** Whether what has arrived can stand as an answer, where the end mark is all that tells of its end. */
  readonly canEndHere?: boolean;
}

/** Makes one attempt at a streamed answer. Its failure tells whether part of the answer had already arrived. */
export async function receiveAnswer<Reader extends AnswerReader>(
  { protocol, name, path, closingEvent, endMark, beginsWithAnyEvent }: ChatProtocol,
  call: ChatCall,
  body: RequestBody,
  onDelta: DeltaCallback,
  readerOf: (answer: StreamedAnswer) => Reader,
): Promise<Reader> {
  const { model, context } = call;
  const guard = createFirstEventGuard(context.signal, streamWindowMs(model, context));
  const endpoint = keyRequest(protocol, model, path, { signal: guard.signal });
  const answer = new StreamedAnswer((delta) => {
    guard.clearTimer();
    onDelta(delta);
  });
  const reader = readerOf(answer);
  const log = startStreamLog(call, answer);
  let isAtWork = false;
  let isHandedOver = false;
  const onEvent = ({ data }: { data: string }) => {
    if (beginsWithAnyEvent) guard.clearTimer();
    if (data === endMark) {
      answer.isComplete ||= reader.canEndHere === true;
      return "stop";
    }
    const event = parseSseJson(data);
    if (event?.error || event?.type === "error") throw errorInReply(name, data, endpoint.headers);
    isAtWork = true;
    return event && reader.read(event);
  };
  const onWhole = (reply: Record<string, unknown>) => {
    if (tellsOfError(reply)) throw errorInReply(name, JSON.stringify(reply), endpoint.headers);
    reader.readWhole(reply);
    answer.isComplete = true;
  };
  const post = (accepted: RequestBody) =>
    loggingRefusal(endpoint.url, postSse({ ...endpoint, body: { ...accepted, stream: true }, onEvent, onWhole }));
  try {
    await withAcceptedSampling(model, body, post, () => answer.begunAt === undefined);
    if (!answer.isComplete) throw interruption(answer, `${name} stream ended without ${closingEvent}`);
    log.done();
    isHandedOver = true;
    return reader;
  } catch (error) {
    if (isDeltaCallbackError(error)) throw error;
    log.failed(error);
    if (context.signal?.aborted) throw abortErrorFromContext(context);
    if (guard.timedOut) throw guard.timeoutError;
    // Some servers drop the connection instead of closing it; the answer is whole all the same.
    isHandedOver = answer.isComplete;
    if (isHandedOver) return reader;
    if (error instanceof StreamInterruptedError || answer.begunAt === undefined) throw error;
    throw interruption(answer, `${name} stream interrupted: ${errorMessage(error)}`, error);
  } finally {
    guard.dispose();
    if (isAtWork && !isHandedOver) context.addUnfinished?.(unfinishedUsage(call.request, answer, reader.usage));
  }
}

function interruption({ text, reasoning }: StreamedAnswer, message: string, cause?: unknown): StreamInterruptedError {
  const { status, bodyExcerpt } = cause instanceof ProtocolHttpError ? cause : {};
  return new StreamInterruptedError({
    message,
    status,
    bodyExcerpt,
    accumulatedText: text,
    accumulatedReasoning: reasoning || undefined,
  });
}

/** The line names the path alone: the host is the author's own business. */
async function loggingRefusal<Reply>(url: string, exchange: Promise<Reply>): Promise<Reply> {
  try {
    return await exchange;
  } catch (error) {
    if (error instanceof ProtocolHttpError) {
      const { status, bodyExcerpt: body } = error;
      console.error("[model-protocols] upstream error", { status, path: new URL(url).pathname, body });
    }
    throw error;
  }
}

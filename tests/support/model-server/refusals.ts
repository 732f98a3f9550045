/*
 * Builds the error bodies of both protocols and checks requests against the rules that providers
 * enforce. The refusals all pass through `httpRefusal`, which finds type and words by protocol and
 * status and wraps them as the protocol does. `refusalOfBadRequest` reports the first broken rule,
 * or `undefined` when the request may go on; it looks at messages one by one before it pairs calls
 * with results across them. `parameterRefusal` checks nothing and only words the refusal that a
 * script asks for.
 */
import type { ReceivedRequest } from "./received-request";
import type { ParameterRefusal } from "./scripted-reply";

export interface JsonReply {
  status: number;
  body: object;
}

/** The error type and the words with which each protocol reports a status. */
const usualErrors: Record<string, Record<number, [type: string, message: string]>> = {
  openai: {
    401: ["invalid_request_error", "Incorrect API key provided."],
    429: ["rate_limit_error", "Rate limit reached for requests. Please try again later."],
    500: ["server_error", "The server had an error while processing your request."],
    503: ["server_error", "The engine is currently overloaded, please try again later."],
  },
  anthropic: {
    401: ["authentication_error", "invalid x-api-key"],
    403: ["permission_error", "Your API key does not have permission to use the specified resource."],
    404: ["not_found_error", "Not found"],
    429: ["rate_limit_error", "This request would exceed your account's rate limit."],
    500: ["api_error", "Internal server error"],
    503: ["overloaded_error", "Overloaded"],
    529: ["overloaded_error", "Overloaded"],
  },
};

export function httpRefusal(request: ReceivedRequest, status: number, message?: string): JsonReply {
  // A status without an entry gets the general type: 403 under "openai" gives
  // "invalid_request_error" and "Status 403". 400 has no entry in either table, so its callers
  // pass their own message.
  const [type, usualMessage] = usualErrors[request.protocol]?.[status] ?? ["invalid_request_error", `Status ${status}`];
  const error = { type, message: message ?? usualMessage };
  return { status, body: request.protocol === "anthropic" ? { type: "error", error } : { error } };
}

/**
 * The number asked for is quoted, not compared. With the default limit, a request for 9000 reads
 * "max_tokens: 9000 > 8192", and a prompt that is too long is said to have 8193 tokens.
 */
export function parameterRefusal(request: ReceivedRequest, { refuses, allowed = 8192 }: ParameterRefusal): JsonReply {
  const { model, max_tokens: asked } = request.body;
  const messages = {
    openai: {
      max_tokens:
        `max_tokens is too large: ${asked}. This model supports at most ${allowed} completion tokens, ` +
        `whereas you provided ${asked}.`,
      thinking: "Unsupported parameter: 'thinking' is not supported with this model.",
      "context-length":
        `This model's maximum context length is ${allowed} tokens. ` +
        "Please reduce the length of the messages or completion.",
    },
    anthropic: {
      max_tokens: `max_tokens: ${asked} > ${allowed}, which is the maximum allowed number of output tokens for ${model}`,
      thinking: "thinking: unsupported parameter for this model",
      "context-length": `prompt is too long: ${allowed + 1} tokens > ${allowed} maximum`,
    },
  };
  return httpRefusal(request, 400, messages[request.protocol][refuses]);
}

/**
 * What providers refuse by themselves: a missing credential or field, an answer without anything in it, a name or id of
 * a tool call that has no right form, and a call without a result or a result without its call. Clients break such rules
 * easily, and then with every later message, since they send the history along.
 */
export function refusalOfBadRequest(request: ReceivedRequest): JsonReply | undefined {
  const { body, headers, protocol, endpoint } = request;
  // This comes before the look at the endpoint, so embeddings, images and the others need a
  // credential too, while the rules below hold for chat alone. Either header will do for either
  // protocol.
  if (!headers.authorization && !headers["x-api-key"]) return httpRefusal(request, 401);
  if (endpoint !== "chat") return undefined;
  if (!body.model) return httpRefusal(request, 400, "model: field required");
  if (!body.messages?.length) return httpRefusal(request, 400, "messages: at least one message is required");
  // A `max_tokens` of 0 counts as missing too.
  if (protocol === "anthropic" && !body.max_tokens) return httpRefusal(request, 400, "max_tokens: field required");
  const malformed = malformedAnswer(request);
  if (malformed !== undefined) return httpRefusal(request, 400, malformed);
  const unpaired = unpairedToolCall(request);
  return unpaired === undefined ? undefined : httpRefusal(request, 400, unpaired);
}

function malformedAnswer({ body, protocol }: ReceivedRequest): string | undefined {
  // Kept across all messages, since an id may not come back later in the history either.
  const ids = new Set<string>();
  for (const [at, { role, content, tool_calls: calls = [] }] of (body.messages ?? []).entries()) {
    const blocks = Array.isArray(content) ? content.filter((block) => block.type === "tool_use") : [];
    // Text of spaces alone counts as empty. A message with `tool_calls` may leave its content out.
    const isEmpty = calls.length === 0 && (content === undefined || (typeof content === "string" && !content.trim()));
    if (role === "assistant" && isEmpty) return `messages.${at}: an assistant's message must not be empty`;
    const names = [...calls.map((call) => call.function?.name), ...blocks.map((block) => block.name)];
    // A missing name is tested as an empty one and fails. So does "weather.now" for its dot, and a
    // name of 65 characters.
    if (names.some((name) => !/^[\w-]{1,64}$/.test(name ?? ""))) return `messages.${at}: malformed name of a tool call`;
    if (protocol !== "anthropic") continue;
    for (const { id = "" } of blocks) {
      if (!/^[\w-]+$/.test(id)) return `messages.${at}: malformed id of a tool call`;
      // The left size is read before `add` runs, so equal sizes mean that the id was already in
      // the set.
      if (ids.size === ids.add(id).size) return `messages.${at}: the ids of tool calls must be unique`;
    }
  }
  return undefined;
}

function unpairedToolCall({ body }: ReceivedRequest): string | undefined {
  // The ids of calls that still wait for a result.
  const open = new Set<string>();
  for (const message of body.messages ?? []) {
    const blocks = Array.isArray(message.content) ? message.content : [];
    const results = [message.tool_call_id, ...blocks.map((block) => block.tool_use_id)].filter(
      (id) => id !== undefined,
    );
    // Results are settled before the calls of the same message are added, so a message cannot
    // answer itself. `delete` gives false for an unknown id and for a second result to the same
    // call.
    for (const id of results) {
      if (!open.delete(id)) return `messages: the tool result '${id}' answers no tool call of the message before it`;
    }
    // Results may be spread over several messages: with calls a and b open, a message that answers
    // a leaves b open and the walk goes on. A message without any result ends it, and the open
    // call is reported below.
    if (open.size > 0 && results.length === 0) break;
    for (const call of message.tool_calls ?? []) open.add(call.id);
    for (const block of blocks) if (block.type === "tool_use" && block.id) open.add(block.id);
  }
  // The call that was added first among those left open. Calls in the last message of the history
  // end up here too.
  const [unanswered] = open;
  return unanswered && `messages: the tool call '${unanswered}' must be followed by its tool result`;
}

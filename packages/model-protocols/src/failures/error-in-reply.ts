import { parseJson, recordOf } from "@tessary/shared-contracts";
import { numberField, textField } from "../transport/read-reply";
import { type RequestHeaders, withoutCredentials } from "../transport/request-headers";
import { BODY_EXCERPT_CHARS, ProtocolHttpError } from "./protocol-errors";

/** The HTTP status that each error would have had before the reply began. */
const STATUS_OF_ERROR: Readonly<Record<string, number>> = {
  overloaded_error: 503,
  rate_limit_error: 429,
  rate_limit_exceeded: 429,
  insufficient_quota: 429,
  api_error: 500,
  invalid_request_error: 400,
  authentication_error: 401,
  permission_error: 403,
  not_found_error: 404,
};

/** Relays have words of their own for it, beside no answer at all. */
const REASON_FIELDS = ["message", "msg", "error_msg"];

/** Whether a whole reply tells of a failure instead of the answer. */
export function tellsOfError(reply: Record<string, unknown>): boolean {
  const hasAnswer = "choices" in reply || "content" in reply;
  return !!reply.error || (!hasAnswer && reasonIn(reply) !== undefined);
}

function reasonIn(error: unknown): string | undefined {
  return REASON_FIELDS.map((field) => textField(error, field)).find(Boolean);
}

/**
 * The failure that a provider reports inside a reply which had begun as a success. `reply` is the JSON text of the
 * event or body; some relays give a status as the error's code.
 */
export function errorInReply(protocolName: string, reply: string, headers: RequestHeaders): ProtocolHttpError {
  const excerpt = withoutCredentials(reply, headers);
  const told = recordOf(parseJson(excerpt));
  const error = told?.error || told;
  const type = textField(error, "type") ?? textField(error, "code") ?? "stream_error";
  const message = reasonIn(error) ?? (typeof error === "string" ? error : undefined);
  const code = numberField(error, "code") ?? 0;
  const status = code >= 400 && code < 600 ? code : (STATUS_OF_ERROR[type] ?? 502);
  return new ProtocolHttpError(
    message ? `${type}: ${message}` : `${protocolName} stream error: ${type}`,
    status,
    excerpt.slice(0, BODY_EXCERPT_CHARS),
  );
}

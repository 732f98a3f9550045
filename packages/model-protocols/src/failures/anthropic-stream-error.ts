import { textField } from "../transport/read-reply";
import { ProtocolHttpError } from "./protocol-errors";

/** The HTTP status that each error would have had before the stream began. */
const ANTHROPIC_STREAM_ERROR_STATUS: Readonly<Record<string, number>> = {
  overloaded_error: 503,
  rate_limit_error: 429,
  api_error: 500,
  invalid_request_error: 400,
  authentication_error: 401,
  permission_error: 403,
  not_found_error: 404,
};

/** An error event of an Anthropic stream, as the failure that it stands for. */
export function anthropicStreamError(error: unknown): ProtocolHttpError {
  const type = textField(error, "type") ?? "stream_error";
  const message = textField(error, "message");
  return new ProtocolHttpError(
    message ? `${type}: ${message}` : `Anthropic stream error: ${type}`,
    ANTHROPIC_STREAM_ERROR_STATUS[type] ?? 502,
  );
}

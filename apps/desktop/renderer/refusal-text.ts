import { errorMessage, isRecord } from "@tessary/shared-contracts";

/**
 * Why the main process refused something, whichever form its answer has: a rejected request, false or null in place of
 * a result, or a record with `error`, `message`, `reason` or `code`. Undefined when nothing was refused; empty when no
 * reason came along, so that the page says on its own what failed.
 */
export function refusalText(answer: unknown): string | undefined {
  if (answer instanceof Error) return errorMessage(answer);
  if (answer === false || answer === null) return "";
  if (!isRecord(answer)) return undefined;
  const { ok, status } = answer;
  const isRefused = ok === false || status === "rejected" || status === "error" || status === "failed";
  if (!isRefused) return undefined;
  const given = [answer.error, answer.message, answer.reason, answer.code];
  return given.find((text): text is string => typeof text === "string" && text !== "") ?? "";
}

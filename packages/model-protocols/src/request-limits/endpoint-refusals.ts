import { ProtocolHttpError } from "../failures/protocol-errors";

/** The endpoint does not accept the output cap that it was sent. */
export function isMaxTokensCapRejection(error: unknown): boolean {
  return /max_tokens|max[ _]completion[ _]tokens/i.test(refusalText(error));
}

/**
 * The output limit that a refusal names: the first number after the name of the parameter. Where that is the refused
 * cap itself ("max_tokens: 32768 > 8192, which is the maximum"), it is the next one. The body is read only when the
 * message does not name the parameter: it holds other numbers, such as the error's code.
 */
export function extractMaxTokensLimit(error: unknown, refusedCap?: number): number | undefined {
  for (const text of refusalTexts(error)) {
    const named = /max(?:imum)?[_ ]?(?:completion[_ ])?tokens(.*)/is.exec(text)?.[1];
    if (named !== undefined) return numbersIn(named).find((limit) => limit !== refusedCap) || undefined;
  }
  return undefined;
}

function numbersIn(text: string): number[] {
  return (text.match(/\d+/g) ?? []).map(Number);
}

const EXCLUDE = /quota|limit|timeout|billing/;
const REJECT = /unknown|unsupported|unrecognized|invalid/;
const PARAMETER = /parameter|field|argument/;
const TARGET = /thinking|reasoning_effort/;

/** The endpoint does not know the thinking parameters. */
export function isThinkingParamRejection(error: unknown): boolean {
  const text = refusalText(error).toLowerCase();
  return !EXCLUDE.test(text) && REJECT.test(text) && PARAMETER.test(text) && TARGET.test(text);
}

/** The endpoint does not let the caller choose how pictures are sent. */
export function isResponseFormatRejection(error: unknown): boolean {
  return refusalText(error).includes("response_format");
}

/** What an endpoint says about the request itself; empty for every other failure. */
export function refusalText(error: unknown): string {
  return refusalTexts(error).join("\n");
}

/** Message and body of a refusal of the request itself; nothing for every other failure. */
function refusalTexts(error: unknown): string[] {
  if (!(error instanceof ProtocolHttpError) || error.status < 400 || error.status >= 500) return [];
  return [error.message, error.bodyExcerpt ?? ""];
}

import type { GenerationMessage } from "@tessary/shared-contracts";

const LOG_CHAR_CAP = 2000;
const LOG_MESSAGE_COUNT_CAP = 2;

/** Read at every call, so that a shell can set it for one run. */
export function protocolDebugEnabled(): boolean {
  return Boolean(process.env.BRIMEL_PROTOCOL_DEBUG);
}

export function truncateForLog(text: string): string {
  const cut = text.length - LOG_CHAR_CAP;
  return cut > 0 ? `${text.slice(0, LOG_CHAR_CAP)}…(+${cut} chars)` : text;
}

/** The first messages of a conversation, shortened, and how many more there were. */
export function summarizeMessagesForLog(messages: readonly GenerationMessage[]): object[] {
  const shown = messages.slice(0, LOG_MESSAGE_COUNT_CAP).map(({ role, content }) => ({
    role,
    content: truncateForLog(typeof content === "string" ? content : JSON.stringify(content, shortTexts)),
  }));
  const omitted = messages.length - shown.length;
  return omitted > 0 ? [...shown, { omitted }] : shown;
}

/** Pictures are texts of several megabytes: they are cut before they are written, not after. */
function shortTexts(_field: string, value: unknown): unknown {
  return typeof value === "string" ? truncateForLog(value) : value;
}

import type { Lookup } from "../../locales/translate";
import { hasFailed } from "../labels/tool-label";
import { answerText, toolIdOf, toolSummary } from "../labels/tool-summary";
import type { AgentMessage } from "../records";

export interface BatchToolRow {
  key: string;
  toolId: string;
  summary?: string;
  output?: string;
  isError: boolean;
}

/** Every tool call of the batch with its outcome, in the order in which they ended. */
export const collectBatchToolRows = (messages: readonly AgentMessage[], batchId: string, t: Lookup): BatchToolRow[] =>
  messages
    .filter((message) => message.role === "tool" && message.batchId === batchId)
    .flatMap(({ id, toolResults = [] }) =>
      toolResults.map((result, at) => {
        const summary = toolSummary(result, t);
        const output = answerText(result, t);
        return {
          key: `${id}:${at}`,
          toolId: toolIdOf(result),
          ...(summary && { summary }),
          ...(output && { output }),
          isError: hasFailed(result),
        };
      }),
    );

/** Whole characters, also beyond the basic plane. */
export function truncateByCodePoints(text: string, most: number): string {
  // No text has more characters than units.
  if (text.length <= most) return text;
  let end = 0;
  for (let count = 0; count < most && end < text.length; count += 1) {
    end += (text.codePointAt(end) ?? 0) > 0xffff ? 2 : 1;
  }
  return end < text.length ? `${text.slice(0, end)}…` : text;
}

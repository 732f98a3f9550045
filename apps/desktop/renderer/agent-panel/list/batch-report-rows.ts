import type { Lookup } from "../../locales/translate";
import { toolIdOf, toolSummary } from "../labels/tool-summary";
import type { AgentMessage } from "../records";

export interface BatchToolRow {
  key: string;
  toolId: string;
  summary?: string;
  output?: string;
  isError: boolean;
}

const ERROR_SNIPPETS = ["错误", "失败"];

/** Broader than the test of a single tool card: a report rather marks one row too many. */
export const isErrorOutput = (output: unknown): boolean =>
  typeof output === "string" &&
  (/^\s*error/i.test(output) ||
    /error\s*[:：]/i.test(output) ||
    ERROR_SNIPPETS.some((snippet) => output.includes(snippet)));

/** Every tool call of the batch with its outcome, in the order in which they ended. */
export const collectBatchToolRows = (messages: readonly AgentMessage[], batchId: string, t: Lookup): BatchToolRow[] =>
  messages
    .filter((message) => message.role === "tool" && message.batchId === batchId)
    .flatMap(({ id, toolResults = [] }) =>
      toolResults.map((result, at) => {
        const summary = toolSummary(result, t);
        const { output } = result;
        return {
          key: `${id}:${at}`,
          toolId: toolIdOf(result),
          ...(summary && { summary }),
          ...(typeof output === "string" && { output }),
          isError: isErrorOutput(output),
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

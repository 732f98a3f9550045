import { estimateTextTokens, type GenerationUsage, type TextGenerationRequest } from "@tessary/shared-contracts";

interface ArrivedAnswer {
  text: string;
  reasoning: string;
  toolInput: string;
}

/** What an answer has used that ended early. Providers count at the end, so most of it has to be estimated. */
export function unfinishedUsage(
  request: TextGenerationRequest,
  { text, reasoning, toolInput }: ArrivedAnswer,
  counted: GenerationUsage = {},
): GenerationUsage {
  const promptTokens = counted.promptTokens || estimateTextTokens(requestText(request));
  // Some count the answer's first tokens at its start.
  const completionTokens = Math.max(counted.completionTokens ?? 0, estimateTextTokens(text + reasoning + toolInput));
  return { ...counted, promptTokens, completionTokens, totalTokens: promptTokens + completionTokens };
}

/** Pictures are left out: what they cost does not follow from their length. */
function requestText({ messages, tools }: TextGenerationRequest): string {
  const texts = messages.flatMap(({ content }) =>
    typeof content === "string" ? content : content.map((part) => (part.type === "text" ? part.text : "")),
  );
  const calls = messages.flatMap((message) => (message.role === "assistant" ? (message.toolCalls ?? []) : []));
  return [...texts, ...calls.map((call) => call.arguments), tools ? JSON.stringify(tools) : ""].join("");
}

/** A counter that neither has stays absent. */
export function addUsage(one: GenerationUsage | undefined, other: GenerationUsage | undefined) {
  if (!one || !other) return one ?? other;
  const sum: GenerationUsage = { ...one };
  for (const [counter, count] of Object.entries(other) as [keyof GenerationUsage, number | undefined][]) {
    if (count !== undefined) sum[counter] = (sum[counter] ?? 0) + count;
  }
  return sum;
}

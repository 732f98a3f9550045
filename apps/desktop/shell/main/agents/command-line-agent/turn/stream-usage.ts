import { type GenerationUsage, isRecord } from "@tessary/shared-contracts";

const COUNTERS = ["input", "output", "thinking", "cacheRead", "total"] as const;

/** Tokens as the agent counts them. An absent counter is unknown, never zero. */
export type CliUsage = Partial<Record<(typeof COUNTERS)[number], number>>;

export const emptyCliUsage = (): CliUsage => ({});

export function readUsage(raw: unknown): CliUsage | undefined {
  if (!isRecord(raw)) return undefined;
  const usage: CliUsage = {};
  for (const counter of COUNTERS) {
    const count = raw[counter === "cacheRead" ? "cache_read" : counter];
    if (typeof count === "number" && Number.isFinite(count)) usage[counter] = count;
  }
  return Object.keys(usage).length > 0 ? usage : undefined;
}

/** The total is added up like the others: the agent may count in it what has no counter of its own. */
export function addCliUsage(a: CliUsage, b: CliUsage): CliUsage {
  const sum: CliUsage = {};
  for (const counter of COUNTERS) {
    if (a[counter] !== undefined || b[counter] !== undefined) sum[counter] = (a[counter] ?? 0) + (b[counter] ?? 0);
  }
  return sum;
}

export function mapCliUsage({ input, output, total, thinking, cacheRead }: CliUsage): GenerationUsage {
  return {
    ...(input !== undefined && { promptTokens: input }),
    ...(output !== undefined && { completionTokens: output }),
    ...(total !== undefined && { totalTokens: total }),
    ...(thinking !== undefined && { thinkingTokens: thinking }),
    ...(cacheRead !== undefined && { cacheReadTokens: cacheRead }),
  };
}

import { isRecord } from "@tessary/shared-contracts";
import { resolveContextWindowTokens } from "./token-budget";

/** How providers name the size of a window in their refusals; the first that matches decides. */
const WINDOW_PATTERNS = [
  /maximum context (?:length|window|size)\D*([\d,]+)/i,
  /prompt is too long\D*[\d,]+[^\d,]+([\d,]+)\s*(?:tokens\s+)?maximum/i,
  /context[_ ]?(?:length|window|size)\D*([\d,]+)/i,
];
/** A smaller number beside the words is a status code: taking it for the window would cut the history to nothing. */
const SMALLEST_WINDOW_TOKENS = 1_000;

/** Not even the hard cut made the conversation fit. The message is for the author. */
export class ContextWindowOverflowError extends Error {
  override readonly name = "ContextWindowOverflowError";
  readonly estimatedTokens: number;
  readonly windowTokens: number;

  constructor(detail: { estimatedTokens: number; windowTokens: number; redlinePercent: number }) {
    const { estimatedTokens, windowTokens, redlinePercent } = detail;
    super(
      `上下文超出模型窗口：硬截断后仍塞不下（估算 ${estimatedTokens} tokens + 回复预留 > 窗口 ${windowTokens} tokens，` +
        `红线 ${redlinePercent}%）。请手动压缩该会话上下文，或换更大上下文窗口的模型。`,
    );
    this.estimatedTokens = estimatedTokens;
    this.windowTokens = windowTokens;
  }
}

/** Known by name or code, since the error may come from any function that generates text. */
export function isContextOverflowSeamError(error: unknown): boolean {
  if (!isRecord(error)) return false;
  return error.name === "ProtocolContextOverflowError" || error.code === "CONTEXT_OVERFLOW";
}

/** The size of the model's window, where the provider's refusal names it. */
export function extractContextWindowFromError(error: unknown): number | undefined {
  if (!(error instanceof Error)) return undefined;
  const excerpt = "bodyExcerpt" in error && typeof error.bodyExcerpt === "string" ? error.bodyExcerpt : "";
  const text = `${error.message}\n${excerpt}`;
  for (const pattern of WINDOW_PATTERNS) {
    const found = pattern.exec(text)?.[1];
    if (found === undefined) continue;
    const tokens = parsePositiveInt(found.replaceAll(",", ""));
    return tokens !== undefined && tokens >= SMALLEST_WINDOW_TOKENS ? tokens : undefined;
  }
  return undefined;
}

export function parsePositiveInt(text: string): number | undefined {
  const value = Number.parseInt(text, 10);
  return value > 0 ? value : undefined;
}

/** What the provider says holds over what is configured. */
export function resolveOverflowWindowTokens(error: unknown, injectedWindowTokens: number | undefined): number {
  return extractContextWindowFromError(error) ?? resolveContextWindowTokens(injectedWindowTokens);
}

/*
 * Turns the pinned items into one text of bounded size for the request, and offers helpers that
 * remove or update an item by returning new arrays. The size is estimated with the same rule as
 * the rest of the request.
 */
import { characterBoundary, type PinnedContextItem, TOKEN_ESTIMATE_CHARS_PER_TOKEN } from "@tessary/shared-contracts";
import { estimateTokens } from "./token-budget";

export const PINNED_CONTEXT_TOKEN_BUDGET = 128_000;
const HEADING_TOKENS = 20;
const LONGEST_ITEM_CHARS = (PINNED_CONTEXT_TOKEN_BUDGET - HEADING_TOKENS) * TOKEN_ESTIMATE_CHARS_PER_TOKEN;

/** The most important first, up to the first that no longer fits. When not even one fits, its beginning has to do. */
export function renderPinnedContext(items: readonly PinnedContextItem[]): string {
  const blocks: string[] = [];
  let tokens = 0;
  for (const item of items.toSorted((a, b) => b.priority - a.priority)) {
    // The heading allowance is charged per item, on top of its label and content.
    tokens += estimateTokens(item.content) + estimateTokens(item.label) + HEADING_TOKENS;
    if (tokens > PINNED_CONTEXT_TOKEN_BUDGET) {
      const beginning = item.content.slice(0, characterBoundary(item.content, LONGEST_ITEM_CHARS));
      if (blocks.length === 0) blocks.push(renderBlock(item, `${beginning}\n[... truncated]`));
      // Stopping here, rather than skipping the item, keeps a less important one from taking its
      // place: after 100,000 tokens, an item of 30,000 ends the list even if the next needs one.
      break;
    }
    blocks.push(renderBlock(item, item.content));
  }
  return blocks.join("\n\n");
}

function renderBlock({ label, type }: PinnedContextItem, content: string): string {
  return `### ${label} [${type}]\n${content}`;
}

export function estimatePinnedTokens(items: readonly PinnedContextItem[]): number {
  return estimateTokens(renderPinnedContext(items));
}

export function removePinnedItem(items: readonly PinnedContextItem[], id: string): PinnedContextItem[] {
  return items.filter((item) => item.id !== id);
}

export function updatePinnedItem(
  items: readonly PinnedContextItem[],
  id: string,
  updates: Partial<PinnedContextItem>,
): PinnedContextItem[] {
  return items.map((item) => (item.id === id ? { ...item, ...updates } : item));
}

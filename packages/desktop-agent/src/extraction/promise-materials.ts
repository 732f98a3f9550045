import { estimateTextTokens, groupByKey, type PromiseBeat, type PromiseEntry } from "@tessary/shared-contracts";
import { CONTEXT_REPLY_RESERVE_TOKENS } from "../context/token-budget";
import type { ChainModelDependencies } from "../contracts/chapter-chain";
import type { DatedGap } from "./gaps-in-turns";

/** In estimated tokens. */
const MOST_PROMPT_TOKENS = 50_000;
/** So many tokens does Chinese take for an estimated one. */
const CHINESE_TOKENS = 2.5;

/** In estimated tokens. The longest novel has to fit beside the answer, which gets no more than half of a small window. */
export function promptRoom({ contextWindowTokens = Number.POSITIVE_INFINITY }: Partial<ChainModelDependencies> = {}) {
  const replyTokens = Math.min(CONTEXT_REPLY_RESERVE_TOKENS, contextWindowTokens / 2);
  return Math.min(MOST_PROMPT_TOKENS, Math.floor((contextWindowTokens - replyTokens) / CHINESE_TOKENS));
}
/** Room for the prompt file's own text. */
const INSTRUCTION_TOKENS = 1_000;

export interface RegisteredPromises {
  promises: PromiseEntry[];
  beats: PromiseBeat[];
}

export interface PromiseMaterials {
  gaps: readonly DatedGap[];
  registered: RegisteredPromises;
}

/**
 * What a prompt can hold of the gaps and the registered promises beside `others`. Settled promises go first, then the
 * gaps whose facts changed longest ago.
 */
export function fitPromiseMaterials(
  { gaps, registered }: PromiseMaterials,
  others: readonly string[],
  llm?: ChainModelDependencies,
): PromiseMaterials {
  const room = promptRoom(llm) - INSTRUCTION_TOKENS - estimateTextTokens(others.join(""));
  if (tokensOf(gaps) + tokensOf(registered) <= room) return { gaps, registered };
  const open = latestPromises(
    registered,
    registered.promises.filter(({ status }) => status === "open"),
    // Of the open ones alone there can be too many, and without any gap there is nothing to judge.
    Math.max(room * 0.75, room - tokensOf(gaps)),
  );
  const byLastChange = gaps.toSorted((one, other) => one.changedAt - other.changedAt);
  const kept = new Set(latestWithin(byLastChange, room - tokensOf(open), tokensOf));
  return { gaps: gaps.filter((gap) => kept.has(gap)), registered: open };
}

function latestPromises({ beats }: RegisteredPromises, promises: PromiseEntry[], room: number): RegisteredPromises {
  const beatsByPromise = groupByKey(beats, ({ promiseId }) => promiseId);
  const beatsOf = ({ id }: PromiseEntry) => beatsByPromise.get(id) ?? [];
  const kept = latestWithin(promises, room, (promise) => tokensOf([promise, ...beatsOf(promise)]));
  return { promises: kept, beats: kept.flatMap(beatsOf) };
}

function latestWithin<Item>(items: readonly Item[], room: number, sizeOf: (item: Item) => number): Item[] {
  let left = room;
  const firstKept = items.findLastIndex((item) => {
    left -= sizeOf(item);
    return left < 0;
  });
  return items.slice(firstKept + 1);
}

const tokensOf = (value: unknown) => estimateTextTokens(JSON.stringify(value));

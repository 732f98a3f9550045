import { parseJson, recordOf } from "@tessary/shared-contracts";

export interface ChainDirective {
  /** As it came, with its fence. */
  raw: string;
  itemCount: number;
}

const COUNTED_KEYS = ["entries", "emotionPoints", "atomicEditProposals", "storyDecisions"];
const KEYS = [...COUNTED_KEYS, "emotionTarget"];

/** Only an answer that is nothing but one such object, bare or in a fence. */
export function parseChainDirectiveJson(content: string): ChainDirective | undefined {
  const raw = content.trim();
  const json = /^```(?:json)?\s*([\s\S]*?)\s*```$/.exec(raw)?.[1] ?? raw;
  if (!json.startsWith("{")) return undefined;
  const directive = recordOf(parseJson(json));
  if (!directive || !KEYS.some((key) => Object.hasOwn(directive, key))) return undefined;
  const lists = COUNTED_KEYS.map((key) => directive[key]).filter(Array.isArray);
  return { raw, itemCount: lists.reduce((count, list) => count + list.length, 0) };
}

import { groupByKey } from "@tessary/shared-contracts";

/** Of what a person has gathered over hundreds of chapters, so much is told. */
const MOST_TOLD = 20;
/** So many of them because the chapter's plan speaks of the same thing. */
const MOST_OF_PLAN = 10;
/** A sign that more of the entries hold than one in so many says nothing about any of them. */
const COMMON_ONE_IN = 50;

export interface Entry {
  /** What it belongs to: what somebody knows, owns or suffers from. */
  group: string;
  text: string;
  isAboutCast: boolean;
}

/**
 * First what the plan speaks of, however long ago it was told. Then from each group in turn, so that one wound is not lost
 * among a thousand facts: what touches others of the cast, and the newest. Entries come oldest first.
 */
export function mostTelling<Item extends Entry>(entries: readonly Item[], planSigns: ReadonlySet<string>): Set<Item> {
  if (entries.length <= MOST_TOLD) return new Set(entries);
  const newestFirst = entries.toReversed();
  const groups = [...groupByKey(newestFirst, ({ group }) => group).values()].map((own) => [
    ...own.filter(({ isAboutCast }) => isAboutCast),
    ...own.filter(({ isAboutCast }) => !isAboutCast),
  ]);
  const told = new Set(ofPlan(newestFirst, planSigns).slice(0, MOST_OF_PLAN));
  for (let place = 0; told.size < MOST_TOLD; place++) {
    for (const group of groups) {
      const entry = group[place];
      if (entry && told.size < MOST_TOLD) told.add(entry);
    }
  }
  return told;
}

/** Those that share a rare sign with the plan, the rarest first. */
function ofPlan<Item extends Entry>(entries: readonly Item[], planSigns: ReadonlySet<string>): Item[] {
  const findSigns = createSignFinder(planSigns);
  const signed = entries.map((entry) => ({ entry, signs: findSigns(entry.text.toLowerCase()) }));
  const holders = new Map<string, number>();
  for (const { signs } of signed) {
    for (const sign of signs) holders.set(sign, (holders.get(sign) ?? 0) + 1);
  }
  const mostHolders = Math.max(2, entries.length / COMMON_ONE_IN);
  const weightOf = (sign: string) => {
    const count = holders.get(sign) ?? 0;
    return count > mostHolders ? 0 : 1 / count;
  };
  const weighed = signed
    .map(({ entry, signs }) => ({ entry, weight: [...signs].reduce((sum, sign) => sum + weightOf(sign), 0) }))
    .sort((one, other) => other.weight - one.weight);
  const heaviest = weighed[0]?.weight ?? 0;
  return weighed.filter(({ weight }) => weight > heaviest / 4).map(({ entry }) => entry);
}

/** A life has ten thousand entries, and parting each of them into signs would take several times as long. */
function createSignFinder(planSigns: ReadonlySet<string>): (text: string) => Set<string> {
  const words = [...planSigns].filter((sign) => sign.length > 2);
  const beginnings = new Set([...planSigns].map((sign) => sign.charCodeAt(0)));
  return (text) => {
    const found = new Set(words.filter((word) => text.includes(word)));
    for (let at = 0; at < text.length - 1; at++) {
      if (!beginnings.has(text.charCodeAt(at))) continue;
      const pair = text.slice(at, at + 2);
      if (planSigns.has(pair)) found.add(pair);
    }
    return found;
  };
}

/** Words, and in Chinese, which does not part them, each two characters that stand side by side. */
export function signsOf(text: string): Set<string> {
  const runs = text.toLowerCase().match(/\p{Script=Han}+|[^\P{L}\p{Script=Han}]+/gu) ?? [];
  return new Set(runs.flatMap((run) => (/^\p{Script=Han}/u.test(run) ? pairsIn([...run]) : [run])));
}

const pairsIn = (characters: readonly string[]): string[] =>
  characters.slice(1).map((character, at) => `${characters[at]}${character}`);

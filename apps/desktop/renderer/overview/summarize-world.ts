/*
 * Gathers the world's facts from two loosely typed sources, the asset cards and the world setting.
 * Both are narrowed at run time, so a missing one yields zeros and empty lists. Characters are
 * counted by card, places and rules by name or text.
 */
import { isFilledText, recordOf, recordsIn, textsIn } from "@tessary/shared-contracts";

export interface WorldFacts {
  characterCount: number;
  locations: string[];
  rules: string[];
  era: string;
}

/** Cards come first; older projects keep places and rules in the world setting. */
export function summarizeWorld(assetCards: unknown, worldSetting: unknown): WorldFacts {
  const world = recordOf(worldSetting) ?? {};
  const named = (type: string) => namesOf(recordsIn(assetCards).filter((card) => card.type === type));
  return {
    characterCount: recordsIn(assetCards).filter(({ type }) => type === "character").length,
    locations: firstFilled(named("location"), namesOf(recordsIn(world.locations))),
    rules: firstFilled(named("rule"), textsIn(world.rules), textsIn(world.world_constitution)),
    era: isFilledText(world.era) ? world.era : "",
  };
}

const namesOf = (records: readonly Record<string, unknown>[]) => textsIn(records.map(({ name }) => name));
/**
 * Takes one list whole and does not merge: with 1 location card and 5 older places, the result is
 * the 1 card's name.
 */
const firstFilled = (...lists: string[][]): string[] => lists.find(({ length }) => length > 0) ?? [];

import type { DeconEntityType } from "@tessary/shared-contracts";
import {
  backgroundCast,
  mainCast,
  oldThing,
  organizations,
  PLACE_COUNT_LIMIT,
  THING_COUNT_LIMIT,
  townPlace,
  townsperson,
} from "../sample-project/people-and-places";
import type { Paragraph } from "./read-prompt";

/** What the analyst takes for names, as a real model knows one when it sees it. */
export type KnownNames = ReadonlyMap<string, DeconEntityType>;

const TOWNSPEOPLE = 420;

/** Everybody and everything that a sample novel can speak of. */
export function sampleNames(): KnownNames {
  const of = (type: DeconEntityType, named: readonly { name: string }[]) =>
    named.map(({ name }): [string, DeconEntityType] => [name, type]);
  const numbered = <Item>(count: number, make: (index: number) => Item) =>
    Array.from({ length: count }, (_, at) => make(at));
  return new Map([
    ...of("person", [...mainCast, ...backgroundCast, ...numbered(TOWNSPEOPLE, townsperson)]),
    ...of("place", numbered(PLACE_COUNT_LIMIT, townPlace)),
    ...of("item", numbered(THING_COUNT_LIMIT, oldThing)),
    ...of("organization", organizations),
  ]);
}

export interface Mention {
  name: string;
  type: DeconEntityType;
  paragraph: Paragraph;
}

/** Every name with the first paragraph that holds it. */
export function firstMentions(paragraphs: readonly Paragraph[], names: KnownNames): Mention[] {
  return [...names].flatMap(([name, type]) => {
    const paragraph = paragraphs.find(({ text }) => text.includes(name));
    return paragraph ? [{ name, type, paragraph }] : [];
  });
}

import { createHash } from "node:crypto";
import {
  compareCodeUnits,
  type DeconCanonEntry,
  type DeconDictionary,
  type DeconEntity,
  type DeconFacts,
} from "@tessary/shared-contracts";
import { contentHashOf } from "../../../ground/content-hash";
import { mapInTurns } from "../../../ground/in-turns";

// By these a resumed job knows which of its results are still stored, and pays for none of them twice. Hash a record as it
// reads back from its table: reading puts the fields into the order of the schema, and another order is another hash.

/** Of a text, or of a record written as JSON without white space. */
export const sha256DeconContent = contentHashOf;

export const hashDeconDictionaryOutput = ({ entries }: Pick<DeconDictionary, "entries">): string =>
  hashOf(entries.map(({ name, type, confidence }) => ({ name, type, confidence })));

export const hashDeconFactsOutput = (facts: DeconFacts): string => hashOf(facts);

/** Where and how often an entity occurs does not count, nor how it was merged. */
export const hashDeconEntitiesOutput = (entities: readonly DeconEntity[]): string =>
  hashOf(
    entities
      .map(({ canonicalName: name, type, aliases }) => ({ name, type, aliases }))
      .sort((a, b) => compareCodeUnits(a.name, b.name)),
  );

/** Where an entry comes from does not count. With pauses for the window: a long novel has thousands of people. */
export async function hashDeconCanonOutput(entries: readonly DeconCanonEntry[]): Promise<string> {
  const hash = createHash("sha256");
  const inOrder = entries.toSorted((a, b) => compareCodeUnits(a.name, b.name));
  await mapInTurns(inOrder.entries(), ([at, { name, payload, anchors }]) => {
    hash.update(`${at === 0 ? "[" : ","}${JSON.stringify({ name, payload, anchors })}`);
  });
  return `sha256:${hash.update(entries.length === 0 ? "[]" : "]").digest("hex")}`;
}

const hashOf = (record: object): string => sha256DeconContent(JSON.stringify(record));

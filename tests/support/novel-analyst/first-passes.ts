/*
 * Answers the early questions: which candidates are names, what happens in a stretch of text, and
 * whether two names mean one entity. The known names stand in for a model's judgement, and
 * everything else is read from the lines and marked paragraphs of the material. Facts are tied to
 * a paragraph range and a quotation from it.
 */
import { DECON_INFO_GAP_TYPES } from "@tessary/shared-contracts";
import { firstMentions, type KnownNames, type Mention } from "./known-names";
import { anchor, inTurn, paragraphsOf, quoteFrom, spread } from "./read-prompt";

/** Lines of "number | name | count". */
export function chooseNames(material: string, names: KnownNames) {
  return [...material.matchAll(/^\d+ \| (.+) \| \d+$/gm)].flatMap(([, name = ""]) => {
    // A candidate that is not among the known names is left out of the reply, not rejected by an
    // entry.
    const type = names.get(name);
    return type ? [{ name, type, confidence: 0.9 }] : [];
  });
}

export function readFacts(material: string, names: KnownNames) {
  const paragraphs = paragraphsOf(material);
  const mentions = firstMentions(paragraphs, names);
  // Up to four paragraphs become events, and the last of them is marked as the kernel, even if it
  // is the only one.
  const told = spread(paragraphs, 4);
  // The first person is the hub: the second and third each get an edge from it, so one person
  // alone gives no edges. First means first among the known names, not in the text.
  const people = mentions.filter(({ type }) => type === "person");
  return {
    synopsis: synopsisOf(mentions, told[0]?.text ?? ""),
    entities: mentions.map(({ name, type, paragraph }) => ({ name, type, ...anchor(paragraph, name) })),
    events: told.map((paragraph, position) => ({
      what: quoteFrom(paragraph.text),
      ...anchor(paragraph),
      ...(position === told.length - 1 && { kernel: true }),
    })),
    relationshipEdges: people.slice(1, 3).map(({ name, paragraph }) => ({
      from: people[0]?.name,
      to: name,
      kind: "相识",
      ...anchor(paragraph, name),
    })),
    foreshadowPlanted: mentions
      .filter(({ type }) => type === "item")
      .slice(0, 1)
      .map(({ name, paragraph }) => ({ hint: `${name}还会再派上用场`, ...anchor(paragraph, name) })),
    infoGap: paragraphs
      .filter(({ text }) => text.includes("？"))
      .slice(0, 1)
      .map((paragraph) => ({ type: inTurn(DECON_INFO_GAP_TYPES, paragraph.number), ...anchor(paragraph, "？") })),
  };
}

function synopsisOf(mentions: readonly Mention[], opening: string): string {
  const named = (type: Mention["type"]) => mentions.filter((mention) => mention.type === type).map(({ name }) => name);
  const people = named("person").slice(0, 2).join("和");
  const [place] = named("place");
  return people ? `${people}${place ? `在${place}` : ""}碰了面。` : quoteFrom(opening);
}

/** Two names are one entity when one of them holds the other. */
export function judgePairs(material: string) {
  // The id stays the text that was in the line. The other columns must have the expected form, or
  // the pair is passed over in silence.
  return [...material.matchAll(/^(\d+) \| ([^|]+) \| [^|]+ \| \d+ 次 \| 章 [^|]* \| ([^|]+) \|/gm)].map(
    ([, pairId, a = "", b = ""]) => ({ pairId, sameEntity: a.includes(b) || b.includes(a) }),
  );
}

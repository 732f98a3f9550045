import { compareCodeUnits, type DeconFacts, joinChapterShortLabels } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";

const DECON_P4_APPEARANCE_CAP = 40;

/** Everybody and everything named in a chapter. */
export interface ChapterCast {
  index: number;
  names: ReadonlySet<string>;
}

/** The first and the last chapter of the book in which each name occurs. */
export type NameSpans = ReadonlyMap<string, { first: number; last: number }>;

export const castOf = (index: number, facts: DeconFacts | undefined): ChapterCast => ({
  index,
  names: new Set(facts?.entities.map(({ name }) => name)),
});

/** For all arcs at once: a walk through the facts of the whole book. `facts` stand in the order of the chapters. */
export async function findNameSpans(facts: ReadonlyMap<number, DeconFacts>): Promise<NameSpans> {
  const spans = new Map<string, { first: number; last: number }>();
  await mapInTurns(facts, ([index, { entities }]) => {
    for (const { name } of entities) {
      const span = spans.get(name);
      if (span) span.last = index;
      else spans.set(name, { first: index, last: index });
    }
  });
  return spans;
}

export interface AppearanceTable {
  lines: string[];
  /** Names for which there was no room. */
  droppedForCap: number;
}

/** Who shows up in which chapters of an arc, those with the most chapters first. */
export function buildDeconP4Appearances(
  chapters: readonly ChapterCast[],
  spans: NameSpans,
  shortLabel: (chapterIndex: number) => string,
): AppearanceTable {
  const chaptersByName = new Map<string, number[]>();
  for (const { index, names } of chapters) {
    for (const name of names) {
      const known = chaptersByName.get(name);
      if (known) known.push(index);
      else chaptersByName.set(name, [index]);
    }
  }
  const rows = [...chaptersByName].sort(
    ([nameA, a], [nameB, b]) => b.length - a.length || compareCodeUnits(nameA, nameB),
  );
  const lines = rows.slice(0, DECON_P4_APPEARANCE_CAP).map(([name, within]) => {
    const { first = 0, last = 0 } = spans.get(name) ?? {};
    const inArc = joinChapterShortLabels(within.map(shortLabel));
    return `- ${name}：弧内出现${inArc}；全书首现 ${shortLabel(first)}、末现 ${shortLabel(last)}`;
  });
  return { lines, droppedForCap: rows.length - lines.length };
}

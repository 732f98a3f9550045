import { mapInTurns } from "../../../ground/in-turns";
import { addTo, type EntityObservation, majorityDeconObservationType, totalMentions } from "./entity-observations";
import { indexSimilarNames } from "./similar-names";

// Two people may have similar names, and one person two that have nothing in common. Names that keep meeting in the same
// chapters are probably two people when they are similar, and perhaps one, with a title or a nickname, when they are not.

const DECON_P1C_COOCCUR_REVIEW_MIN_CHAPTERS = 2;
const DECON_P1C_COOCCUR_REVIEW_RATIO = 0.5;
const DECON_P1C_APPOSITION_MIN_CHAPTERS = 2;
const DECON_P1C_APPOSITION_MAX_PAIRS = 20;
/** So many are gathered before all but the first to ask about are dropped. */
const APPOSITIONS_TOGETHER = 1000;

export interface AliasPair {
  a: string;
  b: string;
}

/** Only a model can tell whether the two are one. */
export interface AdjudicationPair extends AliasPair {
  pairId: string;
}

interface Apposition {
  first: number;
  second: number;
  /** As 陆清商 and 陆姑娘 do. */
  sharesCharacter: boolean;
  /** How often the rarer name is mentioned. */
  mentions: number;
}

/** Expects the observations in the order of their names. */
export async function clusterDeconAliasCandidates(
  observations: readonly EntityObservation[],
): Promise<{ autoPairs: AliasPair[]; pendingAdjudication: AdjudicationPair[] }> {
  const nameAt = (at: number): string => observations[at]?.name ?? "";
  const types = await mapInTurns(observations, majorityDeconObservationType);
  const mentionsOf = await mapInTurns(observations, totalMentions);
  const similarBehind = await indexSimilarNames(observations.map(({ name }) => name));
  const sharedChaptersBehind = indexSharedChapters(observations);

  const autoPairs: AliasPair[] = [];
  const pendingAdjudication: AdjudicationPair[] = [];
  const askAbout = (a: string, b: string) =>
    pendingAdjudication.push({ pairId: String(pendingAdjudication.length), a, b });
  let appositions: Apposition[] = [];
  await mapInTurns(observations.entries(), ([first, { name: a, chapters }]) => {
    const shared = sharedChaptersBehind(first);
    const rarer = (second: number) => Math.min(chapters.size, observations[second]?.chapters.size ?? 0);

    const similar = similarBehind(first);
    for (const [second, isContained] of [...similar].sort(([one], [other]) => one - other)) {
      if (types[first] !== types[second]) continue;
      const together = shared.get(second) ?? 0;
      const isOftenTogether =
        together >= DECON_P1C_COOCCUR_REVIEW_MIN_CHAPTERS && together / rarer(second) >= DECON_P1C_COOCCUR_REVIEW_RATIO;
      if (isContained && !isOftenTogether) autoPairs.push({ a, b: nameAt(second) });
      else askAbout(a, nameAt(second));
    }

    const characters = [...a];
    for (const second of shared.keys()) {
      if (rarer(second) < DECON_P1C_APPOSITION_MIN_CHAPTERS || types[first] !== types[second]) continue;
      if (similar.has(second)) continue;
      const b = nameAt(second);
      const mentions = Math.min(mentionsOf[first] ?? 0, mentionsOf[second] ?? 0);
      appositions.push({
        first,
        second,
        sharesCharacter: characters.some((character) => b.includes(character)),
        mentions,
      });
    }
    if (appositions.length > APPOSITIONS_TOGETHER) appositions = mostTelling(appositions);
  });

  for (const { first, second } of mostTelling(appositions)) askAbout(nameAt(first), nameAt(second));
  return { autoPairs, pendingAdjudication };
}

/** Leads are to be one person each before anybody else is. */
const mostTelling = (appositions: readonly Apposition[]): Apposition[] =>
  appositions
    .toSorted(
      (a, b) =>
        Number(b.sharesCharacter) - Number(a.sharesCharacter) ||
        b.mentions - a.mentions ||
        a.first - b.first ||
        a.second - b.second,
    )
    .slice(0, DECON_P1C_APPOSITION_MAX_PAIRS);

/** For a name, those behind it that occur in the same chapters, and in how many. */
function indexSharedChapters(observations: readonly EntityObservation[]): (at: number) => Map<number, number> {
  const byChapter = new Map<number, number[]>();
  for (const [at, { chapters }] of observations.entries()) {
    for (const chapter of chapters.keys()) {
      const names = byChapter.get(chapter);
      if (names) names.push(at);
      else byChapter.set(chapter, [at]);
    }
  }
  return (at) => {
    const shared = new Map<number, number>();
    for (const chapter of observations[at]?.chapters.keys() ?? []) {
      const names = byChapter.get(chapter) ?? [];
      for (let last = names.length - 1; last >= 0; last--) {
        const other = names[last] ?? at;
        if (other <= at) break;
        addTo(shared, other, 1);
      }
    }
    return shared;
  };
}

/*
 * Narrows the stored project to what one chapter can touch, as context for the story-sync prompt.
 * The project is read first; its fields are then copied over, and cards, relations, outlines and
 * curves are cut down by two keys: the ids of touched cards and a window of nearby episodes. The
 * result comes from a generator in up to two sizes, fullest first, so a caller can stop at the one
 * that fits. Stored values are of unknown shape, so lists and records are checked before they are
 * narrowed.
 */
import {
  creativeFieldKeys,
  type FieldVersions,
  givenFields,
  groupByKey,
  isFilledText,
  isRecord,
  listOf,
  recordOf,
  recordsIn,
  type StorySyncContext,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import { cardsNamedIn } from "../chapter-chain/brief/chapter-cast";
import { resolveEpisodeIndex, selectEpisodeOutlineWindow } from "../chapter-chain/episode-order";
import { curveNear } from "../chapter-chain/near-curve-points";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import { readProjectDocument, type StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";

/** The plan as it is stored. Undefined when no document can be read: the model is then asked without one. */
export async function readStoredPlan(projectPath: string | undefined): Promise<StoredProject | undefined> {
  if (!projectPath) return undefined;
  const reading = await readProjectDocument(projectPath);
  if ("project" in reading) return reading.project;
  // Only a reading that carries an error is logged; one with neither project nor error gives
  // undefined silently.
  if ("error" in reading) {
    const problem = reading.problem === "not YAML" ? "malformed yaml" : "unreadable";
    logger.warn({ err: reading.error, projectPath }, `story-sync: project.yaml ${problem} → degraded empty context`);
  }
  return undefined;
}

/** What the chapter can touch of the plan, with the names of all other cards; and then the same with shorter cards. */
export function* storySyncContexts(
  project: StoredProject,
  { episodeId, text }: { episodeId: string | undefined; text: string },
): Generator<StorySyncContext> {
  const whole = wholeContext(project, episodeId);
  const { assetCards, relationshipGraph, growthCurve } = whole;
  // This window also decides which curve points and turning points count as near, so outlines and
  // curves stay about the same episodes.
  const episodes = selectEpisodeOutlineWindow(project.episode_outlines, episodeId);
  // A curve that is not a record, null included, passes through as stored.
  const nearCurve = (curve: unknown) => (isRecord(curve) ? curveNear(curve, episodes, project.scene_graph) : curve);

  const scenes = scenesOfEpisode(readSceneGraph(project.scene_graph), episodeId);
  const cards = recordsIn(assetCards);
  // A card is touched when a planned scene refers to it or the prose names it. The set absorbs
  // cards found both ways, and scenes without assetRefs add nothing.
  const touchedIds = new Set<unknown>([
    ...scenes.flatMap(({ assetRefs = [] }) => assetRefs),
    ...cardsNamedIn(text, cards),
  ]);
  // The two filters are complements, so each card record lands in exactly one list, in stored
  // order.
  const touched = cards.filter(({ id }) => touchedIds.has(id));
  const others = cards.filter(({ id }) => !touchedIds.has(id));

  // Later keys override those of the whole context. The && guards keep an absent list undefined,
  // while a stored empty list stays a list. Growth arcs survive only for touched characters.
  const near = {
    ...whole,
    assetCards: assetCards && touched,
    otherCards: others.length > 0 ? namesByType(others) : undefined,
    relationshipGraph: isRecord(relationshipGraph) ? relationsOf(relationshipGraph, touchedIds) : relationshipGraph,
    episodeOutlines: whole.episodeOutlines && episodes,
    growthCurve: Array.isArray(growthCurve)
      ? recordsIn(growthCurve).flatMap((arc) => (touchedIds.has(arc.character_id) ? [arcNear(arc, episodes)] : []))
      : growthCurve,
    pacingCurve: nearCurve(whole.pacingCurve),
    emotionCurve: nearCurve(whole.emotionCurve),
  };
  yield givenFields<StorySyncContext>(near);
  // Runs only if the caller asks for a second context. Everything but the cards is the same as
  // before.
  yield givenFields<StorySyncContext>({ ...near, assetCards: assetCards && touched.map(briefCard) });
}

function wholeContext(project: StoredProject, episodeId: string | undefined): StorySyncContext {
  const { asset_cards, episode_outlines, meta } = project;
  const title = recordOf(meta)?.name;
  // The index counts from zero and the chapter number from one: index 11 gives chapter 12. An
  // episode that cannot be resolved gets no number.
  const index = resolveEpisodeIndex(episode_outlines, episodeId);
  return givenFields<StorySyncContext>({
    chapterNumber: index === undefined ? undefined : index + 1,
    novelTitle: isFilledText(title) ? title : undefined,
    creativeBrief: project.creative_brief,
    worldSetting: project.world_setting,
    assetCards: Array.isArray(asset_cards) ? asset_cards : undefined,
    relationshipGraph: project.relationship_graph,
    episodeOutlines: Array.isArray(episode_outlines) ? episode_outlines : undefined,
    growthCurve: project.growth_curve,
    pacingCurve: project.pacing_curve,
    emotionCurve: project.emotion_curve,
    fieldVersions: fieldVersionsOf(project.field_metadata),
  });
}

function fieldVersionsOf(metadata: unknown): FieldVersions {
  // Only finite numbers count as versions. Number.isFinite does not convert strings, so a stored
  // version "2" is left out, while 3 is kept.
  const versions = creativeFieldKeys.map((field) => [field, recordOf(recordOf(metadata)?.[field])?.version]);
  return Object.fromEntries(versions.filter(([, version]) => Number.isFinite(version)));
}

/** Enough to tell whether the chapter tells of it, in the places where a patch would have to put it. */
function briefCard(card: Record<string, unknown>): Record<string, unknown> {
  const { id, type, name, summary } = card;
  // Of basics only the aliases stay, still nested there.
  const aliases = recordOf(card.basics)?.aliases;
  return givenFields({ id, type, name, summary, basics: aliases === undefined ? undefined : { aliases } });
}

function namesByType(cards: readonly Record<string, unknown>[]): Record<string, string> {
  // Two cards of type "character" named A and B become { character: "A、B" }.
  const byType = groupByKey(cards, ({ type }) => String(type));
  return Object.fromEntries([...byType].map(([type, own]) => [type, own.map(({ name }) => name).join("、")]));
}

/** Without the turning points of far episodes: a long novel has dozens. */
function arcNear(arc: Record<string, unknown>, episodes: readonly { id: string }[]): Record<string, unknown> {
  const near = new Set<unknown>(episodes.map(({ id }) => id));
  // A turning point linked to no episode is kept, since nothing marks it as far away; otherwise
  // one near link is enough.
  const isNear = ({ linked_episode_ids }: Record<string, unknown>) => {
    const linked = listOf(linked_episode_ids);
    return linked.length === 0 || linked.some((id) => near.has(id));
  };
  return { ...arc, turning_points: recordsIn(arc.turning_points).filter(isNear) };
}

/** The relations of these cards, with whoever stands at the other end. */
function relationsOf(graph: Record<string, unknown>, cardIds: ReadonlySet<unknown>): Record<string, unknown> {
  const nodes = recordsIn(graph.nodes);
  // Edges refer to node ids, not card ids, so the cards are first translated into their nodes.
  const own = new Set(nodes.filter(({ assetCardId }) => cardIds.has(assetCardId)).map(({ id }) => id));
  const edges = recordsIn(graph.edges).filter(({ from, to }) => own.has(from) || own.has(to));
  // Adds the far ends of the kept edges, so that no edge points to a node left out by this
  // selection. It goes one step only: relations between two untouched cards stay out.
  const shown = new Set([...own, ...edges.flatMap(({ from, to }) => [from, to])]);
  return { nodes: nodes.filter(({ id }) => shown.has(id)), edges };
}

import {
  creativeFieldKeys,
  type FieldVersions,
  givenFields,
  isFilledText,
  isRecord,
  listOf,
  recordOf,
  recordsIn,
  type StorySyncContext,
  textsIn,
} from "@tessary/shared-contracts";
import { resolveEpisodeIndex, selectEpisodeOutlineWindow } from "../chapter-chain/episode-order";
import { curveNear } from "../chapter-chain/near-curve-points";
import { readProjectDocument, type StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";

/** How many episodes before and after its own a chapter's model still sees of a long plan. */
const NEIGHBOURS = 5;

/** The plan as it is stored. Undefined when no document can be read: the model is then asked without one. */
export async function readStoredPlan(projectPath: string | undefined): Promise<StoredProject | undefined> {
  if (!projectPath) return undefined;
  const reading = await readProjectDocument(projectPath);
  if ("project" in reading) return reading.project;
  if ("error" in reading) {
    const problem = reading.problem === "not YAML" ? "malformed yaml" : "unreadable";
    logger.warn({ err: reading.error, projectPath }, `story-sync: project.yaml ${problem} → degraded empty context`);
  }
  return undefined;
}

/** What a model is told of the story, and then the same with less and less of what is far from the chapter. */
export function* storySyncContexts(
  project: StoredProject,
  { episodeId, text }: { episodeId: string | undefined; text: string },
): Generator<StorySyncContext> {
  const whole = wholeContext(project, episodeId);
  yield whole;

  const episodes = selectEpisodeOutlineWindow(project.episode_outlines, episodeId, NEIGHBOURS);
  const nearCurve = (curve: unknown) => (isRecord(curve) ? curveNear(curve, episodes, project.scene_graph) : curve);
  const near = givenFields<StorySyncContext>({
    ...whole,
    episodeOutlines: whole.episodeOutlines && episodes,
    pacingCurve: nearCurve(whole.pacingCurve),
    emotionCurve: nearCurve(whole.emotionCurve),
  });
  yield near;

  const { assetCards, relationshipGraph, growthCurve } = near;
  const cards = recordsIn(assetCards);
  const briefly = { ...near, ...(assetCards !== undefined && { assetCards: cards.map(briefCard) }) };
  yield briefly;

  const named = cards.filter((card) => namesOf(card).some((name) => text.includes(name)));
  const namedIds = new Set(named.map(({ id }) => id));
  yield givenFields<StorySyncContext>({
    ...briefly,
    assetCards: assetCards && named.map(briefCard),
    relationshipGraph: isRecord(relationshipGraph) ? relationsOf(relationshipGraph, namedIds) : relationshipGraph,
    growthCurve: Array.isArray(growthCurve)
      ? recordsIn(growthCurve).filter(({ character_id }) => namedIds.has(character_id))
      : growthCurve,
  });
}

function wholeContext(project: StoredProject, episodeId: string | undefined): StorySyncContext {
  const { asset_cards, episode_outlines, meta } = project;
  const title = recordOf(meta)?.name;
  return givenFields<StorySyncContext>({
    chapterNumber: resolveEpisodeIndex(episode_outlines, episodeId),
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
  const versions = creativeFieldKeys.map((field) => [field, recordOf(recordOf(metadata)?.[field])?.version]);
  return Object.fromEntries(versions.filter(([, version]) => Number.isFinite(version)));
}

/** Enough to tell whether the chapter tells of it, in the places where a patch would have to put it. */
function briefCard(card: Record<string, unknown>): Record<string, unknown> {
  const { id, type, name, summary } = card;
  const aliases = recordOf(card.basics)?.aliases;
  return givenFields({ id, type, name, summary, basics: aliases === undefined ? undefined : { aliases } });
}

function namesOf(card: Record<string, unknown>): string[] {
  return textsIn([card.name, ...listOf(recordOf(card.basics)?.aliases)]).filter(isFilledText);
}

/** The relations of these cards, with whoever stands at the other end. */
function relationsOf(graph: Record<string, unknown>, cardIds: ReadonlySet<unknown>): Record<string, unknown> {
  const nodes = recordsIn(graph.nodes);
  const own = new Set(nodes.filter(({ assetCardId }) => cardIds.has(assetCardId)).map(({ id }) => id));
  const edges = recordsIn(graph.edges).filter(({ from, to }) => own.has(from) || own.has(to));
  const shown = new Set([...own, ...edges.flatMap(({ from, to }) => [from, to])]);
  return { nodes: nodes.filter(({ id }) => shown.has(id)), edges };
}

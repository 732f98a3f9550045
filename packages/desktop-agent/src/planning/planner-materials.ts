/*
 * Turns a stored project into the strings that fill the story planner's and the episode planner's
 * prompts. Both describers first settle on one chapter, `planned`, from the volume named in the
 * intent or else from the end of the book, and describeStory then picks what lies around it.
 * Stored JSON passes through `tell`, which leaves short text whole and calls the shortening
 * callback for long text. The choices build on one another: near scenes decide the cards, and the
 * cards decide the relationships.
 */
import {
  bookPlaces,
  buildCreativeBriefItem,
  creativeBriefSchema,
  cutText,
  formatNarrativeEnumGuide,
  formatPatternGuide,
  isFilledText,
  parseChapterHeadingNumber,
  promisesAfter,
  readGrowthCurves,
  recordOf,
  recordsIn,
  resolveTier,
  structurePatternSchema,
  textsIn,
} from "@tessary/shared-contracts";
import { isValidPromiseRegistry, readSceneGraph } from "../chapter-chain/story-artifacts";
import type { StoredProject } from "../files/project-document-reader";
import { STORY_PLANNER_CRAFT_GUIDE } from "./craft-guide";
import { ENTRIES_MAX_CHARS, nearestEntries } from "./nearest-entries";

const FIELD_MAX_CHARS = 20_000;
const IDEA_MAX_CHARS = 2000;
const SHORTENED = "\n…（已截断，只留下离这次要规划的地方最近的）";

// What the planners are told of the project, by the names in their prompt files.

export function describeForStoryPlanner(project: StoredProject, intent: string): Record<string, string> {
  // With no volume found, infinity puts no entry ahead, so nearestEntries keeps the end of a field
  // that is too long.
  return {
    ...describeStory(project, middleOfVolume(project, intent) ?? Number.POSITIVE_INFINITY),
    world_setting: tell(project.world_setting),
    patternGuide: derivePatternGuide(project),
    narrativeEnumGuide: formatNarrativeEnumGuide(),
    craftGuide: STORY_PLANNER_CRAFT_GUIDE,
  };
}

/** New episodes follow the last one. The scenes may be planned far beyond it. */
export function describeForEpisodePlanner(project: StoredProject, intent: string): Record<string, string> {
  const episodes = episodesInOrder(project);
  const highestIndex = episodes.at(-1)?.index;
  // After 30 episodes numbered from 0, `planned` is 29. In a book without episodes it is -1, so
  // that chapter 0 already counts as ahead and the beginning is kept.
  const planned = middleOfVolume(project, intent) ?? highestIndex ?? -1;
  const nearEpisodes = nearestEntries(episodes, ({ index }) => index > planned);
  return {
    ...describeStory(project, planned),
    existingEpisodes: highestIndex === undefined ? "" : JSON.stringify({ highestIndex, episodes: nearEpisodes }),
  };
}

/** Of the volume that is to be planned anew: the latest one that the task names. Nothing while it has no episodes. */
function middleOfVolume(project: StoredProject, intent: string): number | undefined {
  const numerals = intent.matchAll(/第\s*([^\s第卷]+)\s*卷|\bvol(?:ume|\.)?\s*(\d+)/gi);
  const numbers = [...numerals].map(([, numeral, digits = ""]) => parseChapterHeadingNumber(numeral ?? digits));
  const quoted = [...intent.matchAll(/[「『《“"]([^」』》”"]+)/g)].map(([, name]) => name);
  // A title such as "起" also stands in other words.
  const isNamed = (title: string) => quoted.includes(title) || (title.length > 2 && intent.includes(title));
  // Volumes are numbered by their place in the outline, from 1. The search runs from the end:
  // where 90 and 100 are both named, volume 100 wins, whatever their order in the intent.
  const volume = recordsIn(recordOf(project.outline_v2)?.phases).findLast(
    ({ title }, at) => numbers.includes(at + 1) || (isFilledText(title) && isNamed(title)),
  );
  const episodes = episodesInOrder(project).filter(({ phase_ref }) => volume && phase_ref === volume.id);
  // Of 20 episodes this takes the one at position 10. Without a volume, or with one that has no
  // episodes, the result is undefined and the callers fall back.
  return episodes[Math.floor(episodes.length / 2)]?.index;
}

/** Of a field that is too long, what lies around the end of the given chapter. */
function describeStory(project: StoredProject, planned: number) {
  const { outline_v2, scene_graph, asset_cards, relationship_graph, ...curves } = project;
  const scenes = recordsIn(recordOf(scene_graph)?.nodes).sort((one, other) => chapterOf(one) - chapterOf(other));
  const chapters = new Map<unknown, number>(scenes.map((scene) => [scene.id, chapterOf(scene)]));
  // Episodes come in ascending order, so a volume ends up with the index of its last episode: 39
  // for one that spans 20 to 39. With `planned` at its middle, 30, that volume is the first one
  // ahead and becomes the centre.
  for (const { id, index, phase_ref } of episodesInOrder(project)) chapters.set(id, index).set(phase_ref, index);
  // An entry with several ids counts from its earliest chapter. Ids that no chapter is known for,
  // or no ids at all, give infinity and so count as ahead, unless `planned` is infinite too.
  const isAhead = (...ids: unknown[]) =>
    Math.min(...ids.map((id) => chapters.get(id) ?? Number.POSITIVE_INFINITY)) > planned;

  // The other half is for the edges and the lines.
  const nearScenes = nearestEntries(scenes, ({ id }) => isAhead(id), ENTRIES_MAX_CHARS / 2);
  const told = new Set<unknown>(
    nearScenes.flatMap(({ id, lineTags, assetRefs }) => [id, ...textsIn(lineTags), ...textsIn(assetRefs)]),
  );
  // Ascending weights put the cards of near scenes last and core cards before them. nearestEntries
  // keeps the end of a list when nothing is ahead, so the other cards go first.
  const weightOf = (card: Record<string, unknown>) => (told.has(card.id) ? 2 : Number(resolveTier(card) === "core"));
  const nearCards = nearestEntries(recordsIn(asset_cards).sort((one, other) => weightOf(one) - weightOf(other)));
  const cardIds = new Set(nearCards.map(({ id }) => id));
  const curve = (stored: unknown) =>
    tell(stored, () => ({
      ...recordOf(stored),
      points: nearestEntries(recordsIn(recordOf(stored)?.points), ({ refId }) => isAhead(refId)),
    }));

  return {
    creativeBrief: describeBrief(project),
    outline: tell(outline_v2, () => ({
      ...recordOf(outline_v2),
      phases: nearestEntries(recordsIn(recordOf(outline_v2)?.phases), ({ id }) => isAhead(id)),
    })),
    scene_graph: tell(scene_graph, () => ({
      lines: recordsIn(recordOf(scene_graph)?.lines).filter((line) => line.is_main_thread || told.has(line.id)),
      nodes: nearScenes,
      edges: recordsIn(recordOf(scene_graph)?.edges).filter(({ from, to }) => told.has(from) && told.has(to)),
    })),
    asset_cards: tell(asset_cards, () => nearCards),
    relationship_graph: tell(relationship_graph, () => {
      const nodes = recordsIn(recordOf(relationship_graph)?.nodes).filter((node) => cardIds.has(node.assetCardId));
      const nodeIds = new Set(nodes.map(({ id }) => id));
      const edges = recordsIn(recordOf(relationship_graph)?.edges);
      return { nodes, edges: edges.filter(({ from, to }) => nodeIds.has(from) && nodeIds.has(to)) };
    }),
    growth_curve: tell(curves.growth_curve, () => {
      const arcs = readGrowthCurves(curves.growth_curve) ?? [];
      // Half the budget, shared evenly: three arcs get 3,000 characters each for their turning
      // points, which leaves room for their other fields.
      const room = ENTRIES_MAX_CHARS / (2 * arcs.length);
      const near = (points: unknown) =>
        nearestEntries(recordsIn(points), (point) => isAhead(...textsIn(point.linked_episode_ids)), room);
      return arcs.map((arc) => ({ ...arc, turning_points: near(arc.turning_points) }));
    }),
    pacing_curve: curve(curves.pacing_curve),
    emotion_curve: curve(curves.emotion_curve),
    owedPromises: describeOwedPromises(project, planned),
  };
}

const LISTED_PROMISES = 60;

/** What the story still owes its reader after the given chapter: first what is overdue, then what was left alone longest. */
function describeOwedPromises(project: StoredProject, planned: number): string {
  const { promise_registry: registry, scene_graph } = project;
  if (!isValidPromiseRegistry(registry)) return "";
  const episodes = episodesInOrder(project).flatMap(({ id, index }) => (isFilledText(id) ? { id, index } : []));
  const places = bookPlaces(episodes, readSceneGraph(scene_graph)?.nodes);
  const chapter = (id: string | undefined) => {
    const index = places.indexById.get(id ?? "");
    // Index 0 is a real chapter, hence the test for undefined; readers count from 1, so index 4
    // reads 第5章.
    return index === undefined ? "" : `第${index + 1}章`;
  };
  return promisesAfter(registry, places, planned)
    .filter(({ isOwed }) => isOwed)
    .slice(0, LISTED_PROMISES)
    .map(({ promise: { title, summary, deadlineEpisodeId }, beats, isOverdue }) => {
      const told = beats.map(({ episodeId, sceneRef }) =>
        chapter(episodeId ?? places.sceneById.get(sceneRef)?.episodeId),
      );
      const deadline = chapter(deadlineEpisodeId);
      // Unknown chapters are empty strings and drop their note. A single beat gets no 最近一次 note,
      // which would repeat where it was planted.
      const notes = [
        told[0] && `${told[0]}埋下`,
        told.length > 1 && told.at(-1) && `最近一次在${told.at(-1)}`,
        deadline && (isOverdue ? `本该在${deadline}以前兑现` : `最迟在${deadline}兑现`),
      ].filter(Boolean);
      return `- ${title}：${summary}${notes.length > 0 ? `（${notes.join("，")}）` : ""}`;
    })
    .join("\n");
}

const chapterOf = ({ presentationOrder }: Record<string, unknown>) => Number(recordOf(presentationOrder)?.chapter) || 0;

function tell(stored: unknown, shortened = () => stored): string {
  // JSON.stringify gives undefined for undefined, so a field that is absent or null becomes an
  // empty string, not the word null.
  const text = (stored !== null && JSON.stringify(stored)) || "";
  if (text.length <= FIELD_MAX_CHARS) return text;
  // Entries alone may take 18,000 characters and their wrapper comes on top, so the result is
  // still cut and may end in the middle of the JSON.
  return cutText(JSON.stringify(shortened()), FIELD_MAX_CHARS) + SHORTENED;
}

/** What the author set out to write, and what must never be in it. */
function describeBrief({ creative_brief }: StoredProject): string {
  const brief = creativeBriefSchema.safeParse(creative_brief).data;
  if (!brief) return "";
  const idea = brief.rawRequirement.trim() && `- 最初的想法：${cutText(brief.rawRequirement.trim(), IDEA_MAX_CHARS)}`;
  return [buildCreativeBriefItem(brief)?.content, idea].filter(Boolean).join("\n");
}

function derivePatternGuide({ creative_brief }: StoredProject): string {
  // Parsed apart from the rest of the brief, so a pattern still counts where another field fails
  // the brief's schema.
  const pattern = structurePatternSchema.safeParse(recordOf(creative_brief)?.structure_pattern);
  return (pattern.success && formatPatternGuide(pattern.data)) || "";
}

/** By their places in the story. */
function episodesInOrder({ episode_outlines }: StoredProject) {
  return recordsIn(episode_outlines)
    .flatMap(({ id, index, title, phase_ref }) => (typeof index === "number" ? { id, index, title, phase_ref } : []))
    .sort((a, b) => a.index - b.index);
}

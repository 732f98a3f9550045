/*
 * Turns the stored project into short findings for the leader: faults, gaps, open questions, and
 * where the writing goes on. The loaders draw on shared accessors for the scene graph, cards,
 * episodes and book, so that they judge the same data. A null answer means that there is no basis
 * for a finding, while an empty list means that nothing was found. Long lists are cut to a few
 * entries, and the full count goes along with them.
 */
import {
  assetCardsSchema,
  bookPlaces,
  cardNames,
  chaptersByEpisode,
  collectRelevantDecisions,
  compileSettingPrefix,
  computePipelineStage,
  countCharacterCards,
  creativeFieldKeys,
  creativePreferencesSchema,
  episodeOutlinesSchema,
  errorMessage,
  findArcCoverageGaps,
  findSettingCoverageGaps,
  givenFields,
  isRecord,
  namedEpisodes,
  novelSchema,
  promiseRegistrySchema,
  promisesAfter,
  readGrowthCurveSkipCount,
  recordOf,
  type SceneGraphIssue,
  sceneGraphSchema,
  storyDecisionSchema,
  textUnlessBlank,
  validateSceneGraph,
} from "@tessary/shared-contracts";
import type { StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import { checkedField, checkedList, createBlockLoader, oncePerProject, rawList } from "./block-loader";
import type { ArcCoverage, Manuscript, PipelineStage } from "./session-state";

const LISTED_FINDINGS = 5;
const LISTED_DECISIONS = 3;
/**
 * The order is the ranking, worst first. The sorting below walks through this list, so an issue
 * whose severity is not named here would be left out.
 */
const SEVERITIES = ["error", "warning", "info"] as const;

const sceneGraphOf = oncePerProject((project) => checkedField(project, "scene_graph", sceneGraphSchema));
const assetCardsOf = oncePerProject((project) => checkedList(project, "asset_cards", assetCardsSchema));
const episodesOf = oncePerProject((project) => checkedList(project, "episode_outlines", episodeOutlinesSchema));

/** What is wrong with the scene graph, the worst first. */
export const loadStructureIssuesForLeader = createBlockLoader("structure issues", (project) => {
  const graph = sceneGraphOf(project);
  if (!graph) return null;
  // Gathered before the cut and the count, so that any number of isolated scenes takes one place
  // and adds one to the total.
  const issues = gatherIsolatedScenes(validateSceneGraph(graph));
  const sorted = SEVERITIES.flatMap((severity) => issues.filter((issue) => issue.severity === severity));
  return { top: sorted.slice(0, LISTED_FINDINGS), total: sorted.length };
});

/** A draft has many scenes that nothing leads to yet. One line about them all leaves room for real faults. */
function gatherIsolatedScenes(issues: readonly SceneGraphIssue[]): SceneGraphIssue[] {
  const others = issues.filter(({ code }) => code !== "isolated-node");
  const count = issues.length - others.length;
  if (count === 0) return others;
  return [
    ...others,
    {
      code: "isolated-node",
      severity: "info",
      targets: [],
      message: `还有 ${count} 个未连接场景（孤立悬在结构外，草稿期合法，不影响读者）。`,
      suggestion: "作者要我接线时，用 scene_graph_update 补 CAUSAL/SUSPENSE 边即可。",
    },
  ];
}

/** The fields that an earlier change may have overtaken. */
export const loadStaleFieldsForLeader = createBlockLoader("stale fields", (project) => {
  const metadata = recordOf(project.field_metadata);
  // Walks the known field keys, not the stored metadata, which fixes the order and passes over
  // unknown entries. Only the boolean true counts. Metadata that is missing or no record gives an
  // empty list.
  const staleFields = creativeFieldKeys.filter((key) => recordOf(metadata?.[key])?.stale === true);
  return { staleFields, total: staleFields.length };
});

export const loadSettingCoverageForLeader = createBlockLoader("setting coverage", (project) => {
  const graph = sceneGraphOf(project);
  // The gaps are sought between the scene graph and the cards, so without a graph there is nothing
  // to compare.
  if (!graph) return null;
  const cards = assetCardsOf(project);
  const gaps = findSettingCoverageGaps(graph, cards);
  return { top: gaps.slice(0, LISTED_FINDINGS), total: gaps.length, characterCardCount: countCharacterCards(cards) };
});

/** The creative choices that the author has not settled yet, the newest first. */
export const loadOpenDecisionsForLeader = createBlockLoader("open decisions", ({ novel = {} }) => {
  // A missing novel or missing story_decisions is replaced by an empty default and leads to an
  // empty result. A value of the wrong type gives null, since nothing can be said about it.
  if (!isRecord(novel)) return null;
  const { story_decisions: stored = [] } = novel;
  if (!Array.isArray(stored)) return null;
  // A damaged entry has no data after safeParse; the empty array in its place disappears in
  // flatMap. One bad decision thus costs only itself.
  const decisions = stored.flatMap((decision) => storyDecisionSchema.safeParse(decision).data ?? []);
  const open = collectRelevantDecisions(decisions, { status: "open", includeEpisodeScoped: true, newestFirst: true });
  return { top: open.slice(0, LISTED_DECISIONS), total: open.length };
});

/**
 * What is needed to pair chapters with episodes. Names and manuscript both use it, so an episode
 * is called the same in each.
 */
const bookOf = oncePerProject((project) => ({
  episode_outlines: episodesOf(project),
  novel: checkedField(project, "novel", novelSchema.pick({ chapters: true, episode_chapters: true })),
}));

/** What the author calls cards and episodes, by id. */
export const loadNamesForLeader = createBlockLoader("names", (project) => {
  // The first of an episode's names is the one shown; an episode without names goes by its id.
  const episodes = namedEpisodes(bookOf(project)).map(({ id, names: [name = id] }) => [id, name] as const);
  // A Map keeps the later entry, so a card would win over an episode with the same id.
  return new Map([...episodes, ...cardNames(project.asset_cards)]);
});

/** Where the author goes on. */
export const loadManuscriptForLeader = createBlockLoader("manuscript", (project): Manuscript | null => {
  const book = bookOf(project);
  const { novel } = book;
  // Only a word_count of exactly 0 leaves a chapter out; a missing count passes. The Map keeps the
  // order of sort_order, on which the fallback for last relies. An unreadable novel gives an empty
  // Map and so null.
  const written = new Map(
    novel?.chapters
      .filter(({ word_count }) => word_count !== 0)
      .toSorted((one, other) => one.sort_order - other.sort_order)
      .map(({ id, title }) => [id, title]),
  );
  if (written.size === 0) return null;
  const chapterOf = chaptersByEpisode(book);
  const episodes = namedEpisodes(book);
  // The furthest episode whose chapter is written, or -1 if none is. With -1 the next episode is
  // the first one, nothing is skipped, and last falls back to the title of the latest written
  // chapter.
  const lastWritten = episodes.findLastIndex(({ id }) => written.has(chapterOf.get(id) ?? ""));
  const next = episodes[lastWritten + 1];
  // Episodes before the furthest written one that have no written chapter. With ep-0 and ep-2
  // written, lastWritten is 2 and ep-1 is skipped.
  const skipped = episodes.slice(0, lastWritten + 1).filter(({ id }) => !written.has(chapterOf.get(id) ?? ""));
  return {
    chapterCount: written.size,
    skipped: skipped.map(({ id, names: [name = id] }) => ({ episodeId: id, name })),
    last: episodes[lastWritten]?.names[0] ?? [...written.values()].at(-1) ?? "",
    ...(next && {
      next: givenFields({
        episodeId: next.id,
        name: next.names[0] ?? next.id,
        summary: textUnlessBlank(book.episode_outlines?.find(({ id }) => id === next.id)?.summary),
      }),
    }),
    duePromises: next ? duePromises(project, next.id) : [],
  };
});

function duePromises(project: StoredProject, episodeId: string): string[] {
  const { data: registry } = promiseRegistrySchema.safeParse(project.promise_registry);
  const places = bookPlaces(episodesOf(project) ?? [], sceneGraphOf(project)?.nodes);
  const index = places.indexById.get(episodeId);
  // An unreadable registry or an episode without a place gives an empty list, so that the rest of
  // the manuscript finding still stands.
  if (!registry || index === undefined) return [];
  // Between this episode and the one behind it: what is planned here counts, and its deadline is over.
  const standings = promisesAfter(registry, places, index + 0.5);
  // For the episode at index 2 the question is put at 2.5. A payoff planned at 2 has happened by
  // then, and a promise with its deadline at 2 that is still unpaid is overdue.
  return standings.filter(({ isOverdue }) => isOverdue).map(({ promise }) => promise.title);
}

/** Whether the characters whom episodes are to change have a planned growth. */
export const loadArcCoverageForLeader = createBlockLoader("arc coverage", (project): ArcCoverage => {
  const cards = assetCardsOf(project);
  const names = cardNames(cards);
  const hasCharacterCards = countCharacterCards(cards) > 0;
  // The growth curve goes in as stored, without a schema check here. How many curves were skipped
  // is reported beside the gaps.
  const coverage = findArcCoverageGaps(project.growth_curve, episodesOf(project));
  const { totalCurves, characterIds, progressionsWithoutCurve: gaps } = coverage;
  return {
    totalCurves,
    characterIds: characterIds.map((id) => names.get(id) ?? id),
    gapTop: gaps.slice(0, LISTED_FINDINGS),
    gapTotal: gaps.length,
    hasCharacterCards,
    skippedCurveCount: readGrowthCurveSkipCount(project.growth_curve),
  };
});

/** How far the author has come, and how they like to work. */
export const loadPipelineStageForLeader = createBlockLoader(
  "pipeline stage",
  (project, projectPath): PipelineStage | null => {
    // An empty YAML entry reads as null and counts as no brief. Anything else that is not a record
    // stops the loader, as the facts rest on the brief.
    const brief = project.creative_brief ?? undefined;
    if (brief !== undefined && !isRecord(brief)) throw new Error("creative_brief malformed (non-object)");
    // The cards are taken as a list without the schema that assetCardsOf applies.
    const assetCards = rawList(project, "asset_cards");
    const episodeOutlines = episodesOf(project);

    // optional() lets unset preferences pass without an error, so that only a value that is there
    // and does not fit counts as failed.
    const { data: preferences, error } = creativePreferencesSchema
      .optional()
      .safeParse(project.creative_preferences ?? undefined);
    // Bad preferences are logged and then left undefined; the stage is still computed without
    // them.
    if (error) {
      const degraded = "creative_preferences parse failed → preferences degraded to standard tier (CR-008)";
      logger.warn({ projectPath, err: error.message }, `appendSessionStateNote: project.yaml ${degraded}`);
    }

    const settings = { creative_brief: brief, world_setting: project.world_setting, asset_cards: assetCards };
    let settingsPresent: boolean;
    // The values are raw, so compiling them can throw on an unexpected shape. Whether settings
    // exist is one of the inputs to the facts, so without that answer the whole stage is given up.
    try {
      settingsPresent = compileSettingPrefix(settings).length > 0;
    } catch (error) {
      const message = "appendSessionStateNote: compileSettingPrefix threw on raw yaml values → skip pipeline stage";
      logger.warn({ projectPath, err: errorMessage(error) }, message);
      return null;
    }

    // Nested values are read through recordOf, so a field that is not a record counts as one
    // without that value.
    const facts = computePipelineStage({
      metaName: recordOf(project.meta)?.name,
      rawRequirement: brief?.rawRequirement,
      assetCards,
      worldSetting: project.world_setting,
      outlinePhases: recordOf(project.outline_v2)?.phases,
      sceneNodes: recordOf(project.scene_graph)?.nodes,
      growthCurveRaw: project.growth_curve,
      episodeOutlines,
      creativePreferences: preferences,
      settingsPresent,
    });
    // This error is the one from parsing the preferences; the catch above has a variable of its
    // own with the same name.
    return { facts, preferences, preferencesParseFailed: error !== undefined };
  },
);

/*
 * Builds the chain step that asks a model which long threads of the story go unattended, and hands
 * back its verdict under one state key. The current episode's place in the outlines settles which
 * episodes count as written, and that one result feeds both the counted candidates and the chapter
 * list in the prompt. Appearance gaps are added to the candidates before they are serialised.
 * Errors while counting or while fetching gaps are logged and replaced by a fallback, and a failed
 * answer becomes a degraded result.
 */
import {
  type AppearanceGapStat,
  COMPLETENESS_VERIFY_CONTRACT,
  COMPLETENESS_VERIFY_RESULT_KEY,
  type CompletenessCandidates,
  type CompletenessVerifyResult,
  cardNames,
  completenessVerifyResultSchema,
  computeCompletenessCandidates,
  errorMessage,
  givenFields,
  isFilledText,
  isRecord,
  LAST_CHAPTERS_TOLD,
  type ProjectTheme,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";
import type { ChainNode, RunSnapshot } from "../contracts/chapter-chain";
import { extractJson } from "../model-calls/extract-json";
import { logger } from "../runs/logger";
import { DRAFT_KEY, resolveEpisodeId } from "./artifact-keys";
import { askForJson, type JsonCallDependencies, MAX_ATTEMPTS } from "./ask-for-json";
import { placedEpisodes } from "./episode-order";
import { withOpenLines } from "./open-lines";
import { isValidPromiseRegistry, readSceneGraph } from "./story-artifacts";
import { fetchAppearanceGapStatsViaTools, resolveAnchorStoryTime } from "./story-reads/appearance-reads";

const { nodeId } = COMPLETENESS_VERIFY_CONTRACT;

interface WrittenEpisodes {
  /**
   * Kept in the order placedEpisodes gives, since renderWrittenChapters takes the last ones from
   * its tail.
   */
  ids: string[];
  /**
   * Holds every placed episode, later ones included, so it can be filled while ids is empty.
   */
  indexById: Map<string, number>;
  /** Why there are none. */
  reason?: "no-outlines" | "no-current" | "no-current-index";
}

/**
 * Keyed by the values of WrittenEpisodes.reason, so a new reason needs its wording here before the
 * lookup in renderWrittenChapters compiles.
 */
const NO_WRITTEN_EPISODES = {
  "no-outlines": "无 episode_outlines 数据",
  "no-current": "无 currentEpisodeId（无法定位本章）",
  "no-current-index": "currentEpisodeId 不在 episode_outlines 内",
} as const;

/** The candidates as the model reads them, with how long everyone has been away. */
type CandidatesForPrompt = CompletenessCandidates & {
  /**
   * The name is optional because a counted entry may have no card to take it from.
   */
  appearanceGaps?: (AppearanceGapStat & { name?: string })[];
  appearanceGapNote?: string;
};

/**
 * Looks for long threads of the story that the chapters so far neglect: code counts how each was served, then a model
 * judges. It never holds up a chapter; a judgement that could not be had asks for a human look.
 */
export function createCompletenessVerifyNode(dependencies: JsonCallDependencies): ChainNode {
  return {
    contract: COMPLETENESS_VERIFY_CONTRACT,
    async run({ run }) {
      const { artifacts } = run;
      const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
      // Derived once and passed on twice, so the candidates and the listed chapters cannot
      // disagree about what is written.
      const written = deriveWrittenEpisodeIds(artifacts.episode_outlines, episodeId);
      const candidates = await withAppearanceGaps(collectCandidates(artifacts, episodeId, written), run, episodeId);
      const answer = await askForJson(dependencies, {
        nodeId,
        role: "completeness-verify-agent",
        variables: {
          draftText: asText(recordOf(artifacts[DRAFT_KEY])?.text),
          candidates: JSON.stringify(candidates),
          writtenChapters: renderWrittenChapters(artifacts.episode_outlines, written),
          arcSnapshot: asText(artifacts.arc_snapshot),
        },
        // Throws for text that is not JSON as well as for JSON of the wrong shape.
        parse: (content) => completenessVerifyResultSchema.parse(JSON.parse(extractJson(content))),
        subject: "createCompletenessVerifyNode.run",
      });
      // Both outcomes go under the same key; a reader tells them apart by the degraded flag, not
      // by a missing artifact.
      const artifact = answer.ok ? answer.reply : unjudged(answer.error);
      return { stateKey: COMPLETENESS_VERIFY_RESULT_KEY, artifact };
    },
  };
}

/**
 * Empty findings here mean that nothing was judged, not that nothing was found; degraded and the
 * summary carry that difference.
 */
function unjudged(error: string): CompletenessVerifyResult {
  logger.error({ nodeId, err: error }, "createCompletenessVerifyNode.run: all attempts failed → degraded result");
  return {
    findings: [],
    summary: `创作完整性审核解析失败，需人工介入（${MAX_ATTEMPTS} 次尝试均失败：${error}）`,
    degraded: true,
    degradationNote: "L2 parse 失败 fallback——candidate 缺漏未裁判，建议人工检查累积创作状态",
  };
}

function collectCandidates(
  artifacts: RunSnapshot["artifacts"],
  currentEpisodeId: string | undefined,
  { ids, indexById }: WrittenEpisodes,
): CompletenessCandidates {
  const { emotion_curve, emotion_verify_result, promise_registry } = artifacts;
  try {
    // The emotion curve, its verification, the promises and the theme are each checked first and
    // left undefined when malformed, so one bad artifact does not cost the counts of the others.
    // The growth curve and the asset cards go in raw.
    const candidates = computeCompletenessCandidates({
      growthCurveRaw: artifacts.growth_curve,
      sceneGraph: withOpenLines(readSceneGraph(artifacts.scene_graph), artifacts.episode_outlines, currentEpisodeId),
      emotionCurve: isEmotionCurve(emotion_curve) ? emotion_curve : undefined,
      emotionVerifyResult: isEmotionVerifyResult(emotion_verify_result) ? emotion_verify_result : undefined,
      promiseRegistry: isValidPromiseRegistry(promise_registry) ? promise_registry : undefined,
      projectTheme: readProjectTheme(artifacts.project_theme),
      currentEpisodeId,
      writtenEpisodeIds: ids,
      indexByEpisodeId: indexById,
      assetCards: artifacts.asset_cards,
    });
    const written = new Set(ids);
    // Turning points in written episodes are taken out, so the model sees those not yet reached.
    // With e1 and e2 written, [e1, e5] becomes [e5].
    const arc = candidates.arc.map(({ turningPointEpisodeIds, ...told }) => ({
      ...told,
      turningPointEpisodeIds: turningPointEpisodeIds.filter((id) => !written.has(id)),
    }));
    return { ...candidates, arc };
  } catch (error) {
    const message = errorMessage(error);
    logger.warn({ nodeId, err: message }, "createCompletenessVerifyNode.run: candidates failed → judged without them");
    // The same shape with nothing in it, so the prompt can still be built; the written ids survive
    // because they were derived before the failure.
    return givenFields({
      arc: [],
      line: [],
      emotionArc: null,
      promise: [],
      theme: null,
      currentEpisodeId,
      writtenEpisodeIds: ids,
      degraded: true,
      degradationNote: `L1 候选汇编异常：${message}`,
    });
  }
}

async function withAppearanceGaps(
  candidates: CompletenessCandidates,
  { artifacts, projectPath }: RunSnapshot,
  episodeId: string | undefined,
): Promise<CandidatesForPrompt> {
  // Gaps are measured from a point in story time; without one for this episode the candidates go
  // on unchanged.
  const anchor = resolveAnchorStoryTime(readSceneGraph(artifacts.scene_graph), episodeId);
  if (anchor === undefined) return candidates;
  try {
    const { asset_cards: assetCards, episode_outlines: episodeOutlines } = artifacts;
    const chapter = { assetCards, episodeOutlines, episodeId };
    const { stats, degradedReasons } = await fetchAppearanceGapStatsViaTools(projectPath, anchor, chapter);
    const names = cardNames(assetCards);
    const appearanceGaps = stats.map((stat) => givenFields({ ...stat, name: names.get(stat.entryId) }));
    // Stats win over reasons: the note is added when there is not a single stat and at least one
    // reason why. No stats and no reasons adds nothing.
    if (stats.length > 0) return { ...candidates, appearanceGaps };
    if (degradedReasons.length === 0) return candidates;
    return { ...candidates, appearanceGapNote: `出场间隔统计不可用：${degradedReasons.join("；")}` };
  } catch (error) {
    logger.warn({ nodeId, err: errorMessage(error) }, "createCompletenessVerifyNode.run: appearance gaps unavailable");
    return candidates;
  }
}

/** Every episode up to and including the current one counts as written, whatever files there are. */
export function deriveWrittenEpisodeIds(
  episodeOutlines: unknown,
  currentEpisodeId: string | undefined,
): WrittenEpisodes {
  if (!Array.isArray(episodeOutlines)) return { ids: [], indexById: new Map(), reason: "no-outlines" };
  const episodes = placedEpisodes(episodeOutlines);
  const indexById = new Map(episodes.map(({ id, index }) => [id, index]));
  if (!currentEpisodeId) return { ids: [], indexById, reason: "no-current" };
  const current = episodes.find(({ id }) => id === currentEpisodeId);
  if (!current) return { ids: [], indexById, reason: "no-current-index" };
  // Compares positions, not places in the list, so gaps in the numbering do no harm: with indexes
  // 0, 1 and 3 and the current episode at 1, the first two count as written.
  return { ids: episodes.filter(({ index }) => index <= current.index).map(({ id }) => id), indexById };
}

/** The last ones. */
export function renderWrittenChapters(episodeOutlines: unknown, { ids: all, reason }: WrittenEpisodes): string {
  const ids = all.slice(-LAST_CHAPTERS_TOLD);
  if (ids.length === 0) {
    // An empty list is told as a note with its reason, so the model does not take missing data for
    // a story without chapters.
    const message = reason ? NO_WRITTEN_EPISODES[reason] : "无已写章节";
    return JSON.stringify([{ id: "（无数据）", note: `覆盖率统计降级：${message}` }]);
  }
  const written = new Set<unknown>(ids);
  // Titles come from the raw outlines, so the chapters appear in the order of that array. A blank
  // title is left out.
  const chapters = recordsIn(episodeOutlines)
    .filter(({ id }) => written.has(id))
    .map(({ id, title }) => (isFilledText(title) ? { id, title } : { id }));
  // When no raw record carries one of the ids, the bare ids are still listed.
  return JSON.stringify(chapters.length > 0 ? chapters : ids.map((id) => ({ id })));
}

/** One malformed member spoils the whole. */
export function readProjectTheme(raw: unknown): ProjectTheme | undefined {
  return isProjectTheme(raw) ? raw : undefined;
}

function isProjectTheme(raw: unknown): raw is ProjectTheme {
  if (!isRecord(raw)) return false;
  const { declaredThemes, themeMappings } = raw;
  // One of the two lists is enough, but the other must then be absent or well formed:
  // {declaredThemes: ["x"]} passes, while {} and {declaredThemes: ["x"], themeMappings: "y"} fail.
  if (!Array.isArray(declaredThemes) && !Array.isArray(themeMappings)) return false;
  return (
    isListOf(declaredThemes, (theme) => typeof theme === "string") &&
    isListOf(themeMappings, (mapping) => isRecord(mapping))
  );
}

function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  // Undefined and an empty array pass; null does not.
  return value === undefined || (Array.isArray(value) && value.every(isItem));
}

function isEmotionCurve(raw: unknown): raw is { points: Record<string, unknown>[] } {
  return isRecord(raw) && Array.isArray(raw.points) && raw.points.every(isRecord);
}

/**
 * Looks no deeper than flags being an array; the flags themselves are not checked.
 */
function isEmotionVerifyResult(raw: unknown): raw is NonNullable<EmotionVerification> {
  return isRecord(raw) && Array.isArray(raw.flags);
}

/**
 * Taken from the function's own parameter, so the guard above follows its signature.
 */
type EmotionVerification = Parameters<typeof computeCompletenessCandidates>[0]["emotionVerifyResult"];

function asText(value: unknown): string {
  // Returned as it is, because JSON.stringify would put quotation marks and escapes around the
  // prose.
  if (typeof value === "string") return value;
  return value === undefined || value === null ? "" : JSON.stringify(value);
}

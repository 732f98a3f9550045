/*
 * Gathers four sources from the run (the planned emotion curve, the emotional patches of the world
 * state, the payoffs of promises and the character cards) and hands them to `runEmotionVerify`.
 * The curve and the patches are narrowed to the current chapter where that can be told, so that
 * like is compared with like. A registry that cannot be used gives no payoffs, and an error in the
 * verification gives a degraded result. The node writes nothing to a ledger; its result is the
 * artifact alone.
 */
import {
  type BookPlaces,
  bookPlaces,
  type EmotionVerifyInput,
  type EmotionVerifyResult,
  errorMessage,
  type FeelingCharacter,
  givenFields,
  isFilledText,
  isRecord,
  type PayoffEvent,
  type PlannedFeelings,
  type PromiseRegistry,
  promisesAfter,
  recordOf,
  recordsIn,
  runEmotionVerify,
} from "@tessary/shared-contracts";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { placedEpisodes } from "../chapter-chain/episode-order";
import { curveNear } from "../chapter-chain/near-curve-points";
import { isValidPromiseRegistry, readSceneGraph } from "../chapter-chain/story-artifacts";
import { fetchWorldPatchesViaTool } from "../chapter-chain/story-reads/world-reads";
import type { ChainNode, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";

const STATE_KEY = "emotion_verify_result";

/** Compares what the chapter made its characters feel with what the author had planned. Missing sources make it thinner. */
export function createEmotionVerifyNode(): ChainNode {
  return {
    contract: {
      nodeId: "emotion-verify-node",
      displayName: "Emotion Verify Node",
      inputSchemaName: "emotionVerifyInput",
      outputSchemaName: "emotionVerifyResult",
      requiredArtifactKeys: [],
      producedArtifactKeys: [STATE_KEY],
      sideEffects: [],
    },
    async run({ run }) {
      // A source that is undefined is left out of the input altogether, and the verification then
      // works with what remains.
      const input = givenFields({
        emotionCurve: plannedFeelings(run),
        emotionalPatches: await fetchEmotionalPatches(run),
        payoffEvents: payoffEventsOf(run),
        characterCards: extractCharacterCards(run.artifacts.asset_cards),
      });
      return { stateKey: STATE_KEY, artifact: verify(input) };
    },
  };
}

/** Without an episode those of the whole story. */
async function fetchEmotionalPatches({ projectPath, artifacts }: RunSnapshot) {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const patches = await fetchWorldPatchesViaTool(projectPath, givenFields({ episodeId, axes: ["emotional"] as const }));
  // The colon belongs to the test: slice ids look like "e1:7", and without it chapter e1 would
  // also take in "e10:7". Undefined patches stay undefined, which is not the same as a chapter
  // that has none.
  return episodeId ? patches?.filter(({ sliceId }) => sliceId?.startsWith(`${episodeId}:`)) : patches;
}

function payoffEventsOf({ artifacts }: RunSnapshot): PayoffEvent[] {
  const { promise_registry: registry, chapter_brief_input: brief } = artifacts;
  if (!isValidPromiseRegistry(registry)) return [];
  // A registry can pass the check above and still fail while the promises are placed in the book.
  // Payoffs are a refinement, so an error here costs them and not the whole comparison.
  try {
    const places = bookPlaces(placedEpisodes(artifacts.episode_outlines), readSceneGraph(artifacts.scene_graph)?.nodes);
    return derivePayoffEvents(registry, resolveEpisodeId(brief), places);
  } catch (error) {
    logger.warn(
      { err: errorMessage(error) },
      "emotion-verify-node: derivePayoffEvents threw → graceful empty payoff (setpoint 不变)",
    );
    return [];
  }
}

function verify(input: EmotionVerifyInput): EmotionVerifyResult {
  try {
    return runEmotionVerify(input);
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ err }, "emotion-verify-node: runEmotionVerify threw → graceful degraded result (chain continues)");
    // Has the same fields as a real result, so whoever reads the artifact needs no special case.
    // `degraded` tells these empty lists from a chapter in which nothing was found.
    return {
      flags: [],
      characterArcs: [],
      readerTopology: { directions: [], maxConsecutiveRise: 0, maxConsecutiveFlat: 0, degraded: true },
      adjustedSetpoints: [],
      degraded: true,
      degradationNote: `runEmotionVerify 内部异常：${err}`,
    };
  }
}

/** What the story has paid its readers by the episode, and what it has let fall due. */
export function derivePayoffEvents(
  registry: PromiseRegistry,
  currentEpisodeId: string | undefined,
  places: BookPlaces,
): PayoffEvent[] {
  const standings = promisesAfter(registry, places, places.indexById.get(currentEpisodeId ?? ""));
  // Paid is asked first, so a promise gives one event at most. One that is open but not yet
  // overdue gives none: with one paid, one late and one still running, the result is a true and a
  // false.
  return standings.flatMap(({ status, isOverdue }) => {
    if (status === "fulfilled") return { fulfilled: true };
    return isOverdue ? { fulfilled: false } : [];
  });
}

export function extractCharacterCards(assetCards: unknown): FeelingCharacter[] {
  // A card without a usable id is dropped, as feelings are matched to characters by id. A
  // personality that is not a record is left out, but the character stays.
  return recordsIn(assetCards).flatMap(({ type, id, personality }) =>
    type === "character" && isFilledText(id) ? givenFields({ id, personality: recordOf(personality) }) : [],
  );
}

/** Those of the chapter, where the curve tells them apart: somewhere in a long book there are always three calm scenes. */
function plannedFeelings({ artifacts }: RunSnapshot): PlannedFeelings | undefined {
  const { emotion_curve: curve, episode_outlines, scene_graph, chapter_brief_input: brief } = artifacts;
  if (!hasPoints(curve)) return undefined;
  // Empty when the brief names no episode or the outlines do not know it.
  const episode = placedEpisodes(episode_outlines).filter(({ id }) => id === resolveEpisodeId(brief));
  const own = curveNear({ ...curve }, episode, scene_graph);
  // Falls back to the whole curve when no point can be given to the chapter. With points s1 to s5
  // and s1 alone placed in e1, the chapter's curve is s1; without outlines and scenes it remains
  // s1 to s5.
  return hasPoints(own) && own.points?.length ? own : curve;
}

function hasPoints(curve: unknown): curve is PlannedFeelings {
  // Looks no further than the list itself. A damaged point inside passes and is met by the catch
  // in `verify`.
  return isRecord(curve) && Array.isArray(curve.points);
}

import {
  bookPlaces,
  cardNames,
  isFilledText,
  type PromiseAction,
  type PromiseBeat,
  promiseActionSchema,
  promisesAfter,
  recordOf,
} from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { askForJson, type JsonCallDependencies } from "../chapter-chain/ask-for-json";
import { placedEpisodes, resolveEpisodeIndex, selectEpisodeOutlineWindow } from "../chapter-chain/episode-order";
import { CHAIN_ARTIFACT_ITEMS_CAP } from "../chapter-chain/node-lines/line-parts";
import { isValidPromiseRegistry, readSceneGraph } from "../chapter-chain/story-artifacts";
import { fetchWorldPatchesViaTool } from "../chapter-chain/story-reads/world-reads";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import { detectGapsInTurns } from "./gaps-in-turns";
import { keepRegistered } from "./keep-registered";
import { type LedgerWrite, parseLedgerActions, writeToLedger } from "./ledger-actions";
import { removeOutdatedBeats, wasReadFromText } from "./outdated-beats";
import { LAYERED_AXES } from "./perspective-gaps";
import { fitPromiseMaterials, type PromiseMaterials, type RegisteredPromises } from "./promise-materials";
import { buildExtractorVars } from "./world-extractor";

const STATE_KEY = "promise_emergence";

const CONTRACT: NodeContract = {
  nodeId: "promise-emergence-node",
  displayName: "Promise Emergence Node",
  inputSchemaName: "promiseEmergenceInput",
  outputSchemaName: "promiseEmergence",
  requiredArtifactKeys: ["world_state.events", DRAFT_KEY, "scene_graph"],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["persist_artifact"],
};

export interface PromiseEmergence extends LedgerWrite {
  gapsDetected: number;
  /** All that were written; `actions` lists the first of them. */
  actionsProduced: number;
  actions?: PromiseAction[];
  skipped?: string;
  /** The model gave no reply that could be read. */
  unread?: true;
}

/**
 * Registers what the accepted chapter owes its readers. Where they were shown something else than what is, a model judges
 * whether the story will have to make it good.
 */
export function createPromiseEmergenceNode(dependencies: JsonCallDependencies): ChainNode {
  return {
    contract: CONTRACT,
    run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await registerPromises(run, dependencies) }),
  };
}

async function registerPromises(run: RunSnapshot, dependencies: JsonCallDependencies): Promise<PromiseEmergence> {
  const { projectPath, artifacts } = run;
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const text = recordOf(artifacts[DRAFT_KEY])?.text;
  if (episodeId && isFilledText(text)) {
    await removeOutdatedBeats("promises", projectPath, { episodeIds: [episodeId], text });
  }
  const patches = await fetchWorldPatchesViaTool(projectPath, { axes: LAYERED_AXES });
  if (!patches || (patches.length === 0 && (await isWorldUnknown(projectPath)))) {
    logger.warn(
      { projectPath },
      "promise-emergence-node: no world-state patches (query_world_slice unavailable/empty) → skip emergence",
    );
    return emptyEmergenceArtifact(0, "no world-state patches (query_world_slice unavailable or empty)");
  }
  const gaps = await detectGapsInTurns(patches);
  if (gaps.length === 0) {
    return emptyEmergenceArtifact(0, "no perspective gaps detected (no within-axis objective/reader divergence)");
  }

  const registry = (await fetchExistingPromises(projectPath)) ?? { promises: [], beats: [] };
  const { nodeId } = CONTRACT;
  const answer = await askForJson(dependencies, {
    nodeId,
    role: "promise-emergence-agent",
    variables: buildPromiseVars(run, { gaps, registered: registeredBy(run, registry) }, dependencies),
    parse: parsePromiseEmergenceOutput,
    subject: nodeId,
  });
  if (!answer.ok) {
    logger.warn(
      { nodeId },
      "promise-emergence-node: LLM failed after retries → graceful empty emergence (chain continues)",
    );
    return { ...emptyEmergenceArtifact(gaps.length, "LLM emergence failed after retries"), unread: true };
  }
  const registeredIds = new Set(registry.promises.map(({ id }) => id));
  const actions = answer.reply
    .map(withoutBeatId)
    .flatMap((action) => keepRegistered(action, registeredIds))
    .map((action) => keepPlanned(action, registry.beats));
  if (actions.length === 0) {
    return emptyEmergenceArtifact(gaps.length, "LLM produced no valid Promise actions (gaps not judged as Promise)");
  }
  return {
    gapsDetected: gaps.length,
    actionsProduced: actions.length,
    actions: actions.slice(0, CHAIN_ARTIFACT_ITEMS_CAP),
    ...(await writePromiseActions(actions, projectPath)),
  };
}

export function emptyEmergenceArtifact(gapsDetected: number, reason: string): PromiseEmergence {
  return { gapsDetected, actionsProduced: 0, skipped: reason };
}

async function isWorldUnknown(projectPath: string): Promise<boolean> {
  const latest = await fetchWorldPatchesViaTool(projectPath, { latestOnly: true });
  return !latest?.length;
}

/** Undefined when the registry cannot be read. */
export async function fetchExistingPromises(projectPath: string): Promise<RegisteredPromises | undefined> {
  const { metadata } = await callTool(
    "query_promise",
    {},
    { projectPath, warning: "promise-emergence-node: query_promise failed → no registered promises" },
  );
  return isValidPromiseRegistry(metadata) ? metadata : undefined;
}

/** A promise that is to be planted within so many episodes may have slipped into the text already. */
const SOON_EPISODES = 10;

/**
 * The ledger as it stands after the chapter, whatever is planned for later ones. Promises that the story has not told of
 * come first, then the others by when they were last told of: what there is no room for is left out from the beginning.
 * Of the settled ones only those that the chapter itself has touched.
 */
function registeredBy({ artifacts }: RunSnapshot, registry: RegisteredPromises): RegisteredPromises {
  const { chapter_brief_input, episode_outlines, scene_graph } = artifacts;
  const places = bookPlaces(placedEpisodes(episode_outlines), readSceneGraph(scene_graph)?.nodes);
  const episodeId = resolveEpisodeId(chapter_brief_input);
  const soon = new Set(selectEpisodeOutlineWindow(episode_outlines, episodeId, SOON_EPISODES).map(({ id }) => id));
  const soonTold = new Set(registry.beats.flatMap((beat) => (soon.has(beat.episodeId ?? "") ? beat.promiseId : [])));
  const standings = promisesAfter(registry, places, resolveEpisodeIndex(episode_outlines, episodeId))
    .filter(
      ({ promise, beats, isOwed, status }) =>
        isOwed ||
        soonTold.has(promise.id) ||
        (beats.length > 0 && status !== "fulfilled") ||
        beats.some((beat) => beat.episodeId === episodeId),
    )
    .sort((one, other) => Math.sign(one.beats.length) - Math.sign(other.beats.length));
  return {
    promises: standings.map(({ promise, status }) => ({ ...promise, status })),
    beats: standings.flatMap(({ beats }) => beats),
  };
}

function buildPromiseVars(run: RunSnapshot, materials: PromiseMaterials, llm: JsonCallDependencies) {
  const { draftText, sceneGraph, episodeId } = buildExtractorVars(run);
  const { gaps, registered } = fitPromiseMaterials(materials, [draftText, sceneGraph], llm);
  const names = cardNames(run.artifacts.asset_cards);
  const promises = registered.promises.map(({ id, title, summary, payoffExpectation, factKey, status }) => {
    return { id, title, summary, payoffExpectation, factKey, status };
  });
  const beats = registered.beats.map(({ promiseId, sceneRef, episodeId, kind, note, grounding }) => {
    return { promiseId, sceneRef, episodeId, kind, note, grounding };
  });
  return {
    perspectiveGaps: JSON.stringify(gaps.map(({ gap }) => ({ ...gap, name: names.get(gap.subjectId) }))),
    draftText,
    existingPromises: JSON.stringify({ promises, beats }),
    sceneGraph,
    episodeId,
  };
}

export function parsePromiseEmergenceOutput(content: string): PromiseAction[] {
  return parseLedgerActions(promiseActionSchema, content);
}

/**
 * A beat is known by its promise and scene. Models number theirs anew in every chapter, and under such an id the beat of an
 * earlier one would be replaced.
 */
function withoutBeatId(action: PromiseAction): PromiseAction {
  if (action.type === "add_beat") return { ...action, beat: { ...action.beat, id: undefined } };
  if (action.type === "add_promise" && action.firstBeat) {
    return { ...action, firstBeat: { ...action.firstBeat, id: undefined } };
  }
  return action;
}

/** A beat that was planned for the scene keeps what the author has written of it. */
function keepPlanned(action: PromiseAction, beats: readonly PromiseBeat[]): PromiseAction {
  if (action.type !== "add_beat") return action;
  const { promiseId, sceneRef, kind } = action.beat;
  const planned = beats.find((beat) => beat.promiseId === promiseId && beat.sceneRef === sceneRef);
  if (!planned || wasReadFromText(planned)) return action;
  return { type: "update_beat", beatId: planned.id, patch: { kind } };
}

export function writePromiseActions(actions: readonly PromiseAction[], projectPath: string): Promise<LedgerWrite> {
  const { nodeId } = CONTRACT;
  return writeToLedger({ nodeId, toolId: "promise_ledger_update", projectPath, made: "actions" }, actions);
}

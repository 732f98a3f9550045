/*
 * Asks a model which story arcs a drafted chapter moves on or ends, and writes the answers to the
 * arc ledger as beats of that chapter. The node resolves the episode, gathers the candidate arcs,
 * clears the episode's outdated beats, calls the model and then stores what it accepts. Missing
 * material or an unusable reply ends in an empty result that carries a reason. The artifacts of a
 * run are unchecked, so the extract functions reduce them to small records of usable fields before
 * they reach the prompt.
 */
import {
  type ArcBeat,
  type ArcLedgerAction,
  arcLedgerActionSchema,
  givenFields,
  isFilledText,
  normalizeArcBeat,
  recordOf,
  recordsIn,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { askForJson, type JsonCallDependencies } from "../chapter-chain/ask-for-json";
import { cardsNamedIn } from "../chapter-chain/brief/chapter-cast";
import { resolveEpisodeIndex } from "../chapter-chain/episode-order";
import { withOpenLines } from "../chapter-chain/open-lines";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import { fetchExistingArcBeats } from "../chapter-chain/story-reads/arc-reads";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { type LedgerWrite, parseLedgerActions, writeToLedger } from "./ledger-actions";
import { removeOutdatedBeats } from "./outdated-beats";

const STATE_KEY = "arc_emergence";

/**
 * Only the draft and the scene graph are required. The brief, outlines, phases and cards are read
 * too, but their absence leads to a skip or to fewer candidates.
 */
const CONTRACT: NodeContract = {
  nodeId: "arc-emergence-node",
  displayName: "Arc Emergence Node",
  inputSchemaName: "arcEmergenceInput",
  outputSchemaName: "arcEmergence",
  requiredArtifactKeys: [DRAFT_KEY, "scene_graph"],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["persist_artifact"],
};

/**
 * The outcome of the ledger write lies beside the beats. Filled `beats` therefore do not prove
 * that they were stored: a failed write leaves them here together with its error.
 */
export interface ArcEmergence extends LedgerWrite {
  beats: ArcBeat[];
  lineCandidates: number;
  volumeCandidates: number;
  growthCandidates: number;
  beatsProduced: number;
  /**
   * Set when no beats are declared, with the reason. It is absent once there are beats, even if
   * writing them fails.
   */
  skipped?: string;
  /** The model gave no reply that could be read. */
  unread?: true;
}

/** Declares which arcs the accepted chapter has advanced or brought to their end. */
export function createArcEmergenceNode(dependencies: JsonCallDependencies): ChainNode {
  return {
    contract: CONTRACT,
    run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await declareBeats(run, dependencies) }),
  };
}

async function declareBeats(run: RunSnapshot, dependencies: JsonCallDependencies): Promise<ArcEmergence> {
  const { projectPath, artifacts } = run;
  const { nodeId } = CONTRACT;
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  if (!episodeId) {
    logger.warn(
      { projectPath },
      "arc-emergence-node: episodeId missing → skip arc beat declaration (beats require episode association)",
    );
    return nothingDeclared("no episodeId (chapter_brief_input lacks episode association)");
  }
  const episodeIndex = resolveEpisodeIndex(artifacts.episode_outlines, episodeId);
  // Compared with undefined because index 0 is a valid position.
  if (episodeIndex === undefined) {
    logger.warn(
      { episodeId, projectPath },
      "arc-emergence-node: episodeIndex unresolvable → skip (beats carry episodeIndex as mechanical field)",
    );
    return nothingDeclared("no episodeIndex (episode not found in episode_outlines or index missing)");
  }
  // A missing draft becomes an empty string. Trimming serves the check alone, and the text goes on
  // unchanged.
  const draftText = String(recordOf(artifacts[DRAFT_KEY])?.text ?? "");
  if (draftText.trim() === "") return nothingDeclared("no draft text (grounding authority missing)");

  const { lineArcs, volumeArcs, growthArcs } = findArcs(artifacts, episodeId, draftText);
  // Taken before the model is asked, so a result without beats can still tell how many arcs were
  // on offer.
  const counts = {
    lineCandidates: lineArcs.length,
    volumeCandidates: volumeArcs.length,
    growthCandidates: growthArcs.length,
  };
  if (lineArcs.length + volumeArcs.length + growthArcs.length === 0) {
    return nothingDeclared("no arc candidates (no lines/phases/character cards in scope)");
  }

  // Must come before the existing beats are fetched for the prompt, or the model would be shown
  // beats that rest on a former text. The removal stands even if the model then fails.
  await removeOutdatedBeats("arcs", projectPath, { episodeIds: [episodeId], text: draftText });
  // A failed read of the existing beats becomes an empty list. A null brief is first turned into
  // undefined, for which JSON.stringify returns undefined, so the prompt gets an empty string and
  // not the word `null`.
  const answer = await askForJson(dependencies, {
    nodeId,
    role: "arc-emergence-agent",
    variables: {
      episodeId,
      episodeIndex: String(episodeIndex),
      lineArcs: JSON.stringify(lineArcs),
      volumeArcs: JSON.stringify(volumeArcs),
      growthArcs: JSON.stringify(growthArcs),
      existingBeats: JSON.stringify((await fetchExistingArcBeats(projectPath)) ?? []),
      chapterBrief: JSON.stringify(recordOf(artifacts.chapter_brief_input)?.brief ?? undefined) ?? "",
      draftText,
    },
    parse: parseArcEmergenceOutput,
    subject: nodeId,
  });
  // `unread` sets this case apart from a reply that was read and declared nothing, which has the
  // same empty beats.
  if (!answer.ok) {
    logger.warn({ nodeId }, "arc-emergence-node: LLM failed after retries → graceful empty beats (chain continues)");
    return { ...nothingDeclared("LLM arc emergence failed after retries", counts), unread: true };
  }
  // Under an id that a model has chosen, a beat could replace that of another chapter.
  const beats = answer.reply.flatMap((action) =>
    action.type === "add_beat" ? normalizeArcBeat({ ...action.beat, id: undefined, episodeId, episodeIndex }) : [],
  );
  // Also reached when the reply held actions but none of them was an `add_beat` that survived
  // normalizing. Nothing is written then.
  if (beats.length === 0) {
    return nothingDeclared("LLM produced no valid arc actions (no arc advanced/closed this chapter)", counts);
  }
  return { beats, ...counts, beatsProduced: beats.length, ...(await writeArcLedgerActions(beats, projectPath)) };
}

/** Those that the chapter can have touched. */
function findArcs(
  { scene_graph, episode_outlines, outline_phases, asset_cards }: RunSnapshot["artifacts"],
  episodeId: string,
  draftText: string,
) {
  // Read once for two uses: the open lines and the cards planned for the episode's scenes.
  const sceneGraph = readSceneGraph(scene_graph);
  const phases = extractVolumeArcCandidates(outline_phases);
  // The phase that the outline assigns to this episode. It may be absent or name a phase that is
  // no candidate.
  const volume = recordsIn(episode_outlines).find(({ id }) => id === episodeId)?.phase_ref;
  // Nobody grows in a chapter that neither speaks of them nor was planned with them.
  const cast = new Set<unknown>([
    ...cardsNamedIn(draftText, asset_cards),
    ...scenesOfEpisode(sceneGraph, episodeId).flatMap(({ assetRefs = [] }) => assetRefs),
  ]);
  // With phases p1 to p3 and an episode in p2, only p2 is offered. If the episode's phase is not
  // among the candidates, all three stay, so a bad reference widens the choice instead of emptying
  // it.
  return {
    lineArcs: extractLineArcCandidates(withOpenLines(sceneGraph, episode_outlines, episodeId) ?? scene_graph),
    volumeArcs: phases.some(({ id }) => id === volume) ? phases.filter(({ id }) => id === volume) : phases,
    growthArcs: extractGrowthArcCandidates(recordsIn(asset_cards).filter(({ id }) => cast.has(id))),
  };
}

type CandidateCounts = Pick<ArcEmergence, "lineCandidates" | "volumeCandidates" | "growthCandidates">;

/**
 * The order of the spreads matters: given counts replace the zeros. Exits before the candidates
 * are known pass none and report zero.
 */
function nothingDeclared(skipped: string, counts?: CandidateCounts): ArcEmergence {
  const none = { lineCandidates: 0, volumeCandidates: 0, growthCandidates: 0 };
  return { beats: [], ...none, ...counts, beatsProduced: 0, skipped };
}

/**
 * A line needs an id, by which a beat refers to its arc, and a name. The nested visibility is
 * flattened into two fields, and `is_main_thread` is kept when false, since only its type is
 * checked.
 */
export function extractLineArcCandidates(sceneGraph: unknown) {
  return recordsIn(recordOf(sceneGraph)?.lines).flatMap((line) => {
    const { id, name, mice_type, visibility, convergence_target, phase_ref, is_main_thread } = line;
    if (!isFilledText(id) || !isFilledText(name)) return [];
    return givenFields({
      id,
      name,
      mice_type: isFilledText(mice_type) ? mice_type : undefined,
      visibilityStatus: textOf(recordOf(visibility)?.status),
      visibilityTarget: textOf(recordOf(visibility)?.target),
      convergence_target: textOf(convergence_target),
      phase_ref: textOf(phase_ref),
      is_main_thread: typeof is_main_thread === "boolean" ? is_main_thread : undefined,
    });
  });
}

/**
 * Fields without text are left out one by one. A phase with an empty goal and the hook `账册` yields
 * its id, title and hook.
 */
export function extractVolumeArcCandidates(outlinePhases: unknown) {
  return recordsIn(outlinePhases).flatMap(({ id, title, goal, antagonist, climax, hook }) => {
    if (!isFilledText(id) || !isFilledText(title)) return [];
    const told = Object.entries({ goal, antagonist, climax, hook }).filter(([, text]) => isFilledText(text));
    return { id, title, ...Object.fromEntries(told) };
  });
}

/**
 * The card's id becomes `characterId` and also serves as the name when the card has no name
 * string. An empty name is still a string and stays.
 */
export function extractGrowthArcCandidates(assetCards: unknown) {
  return recordsIn(assetCards).flatMap(({ type, id, name }) =>
    type === "character" && isFilledText(id) ? { characterId: id, name: textOf(name) ?? id } : [],
  );
}

/**
 * Turns anything but a string into undefined, so an unchecked value of another type never reaches
 * the prompt. Empty strings pass.
 */
const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/**
 * Takes a bare array as well as an object with `actions`. An empty array is a valid reply without
 * actions, while prose counts as unreadable and uses up the retries.
 */
export function parseArcEmergenceOutput(content: string): ArcLedgerAction[] {
  return parseLedgerActions(arcLedgerActionSchema, content);
}

/**
 * Expects beats that already carry the chapter's own episode and id, as it wraps them unchanged
 * and in order. It only adds; removals take their own way to the ledger before the model is asked.
 */
export function writeArcLedgerActions(beats: readonly ArcBeat[], projectPath: string): Promise<LedgerWrite> {
  const { nodeId } = CONTRACT;
  const actions = beats.map((beat): ArcLedgerAction => ({ type: "add_beat", beat }));
  return writeToLedger({ nodeId, toolId: "arc_ledger_update", projectPath, made: "beats" }, actions);
}

import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type CreativeFieldKey,
  givenFields,
  type PromptScene,
  recordsIn,
  type SceneGraph,
  type SceneLine,
  type SceneNode,
  scenesForPrompt,
  type WorldPatch,
} from "@tessary/shared-contracts";
import { castStates } from "../chapter-chain/brief/cast-states";
import { fetchWorldPatchesViaTool } from "../chapter-chain/story-reads/world-reads";
import { type SubjectText, walkThroughWorld } from "./world-at-scenes";

/** Of the scenes in the diagnosis agent's prompt, as JSON. */
const SCENES_CHARS = 120_000;
/** Looked at without a pause for other work. */
const SCENES_A_TURN = 50;

/** A change of these fields reaches only the scenes that refer to them. */
const NARROWABLE_STALE_FIELDS: ReadonlySet<CreativeFieldKey> = new Set(["asset_cards"]);

export interface DiagnosisInput {
  projectPath: string;
  staleFields: readonly CreativeFieldKey[];
  sceneGraph?: SceneGraph;
  /** As stored. */
  assetCards: unknown;
  hasChapters: boolean;
  writtenEpisodes: ReadonlySet<string>;
}

/** As the diagnosis agent reads it. */
export interface CandidateScene extends PromptScene {
  /** Missing where the scene is too far down the list to be told at all. */
  worldStateSummary?: string;
  /** Nothing is known of the world at that scene. */
  degraded: boolean;
}

export interface CandidateLine extends Partial<Pick<SceneLine, "name" | "topology_role" | "thread_ref" | "mice_type">> {
  lineId: string;
}

/** What a change may have reached, in the order of the scene graph. */
export interface CandidateReport {
  scenes: CandidateScene[];
  lines: CandidateLine[];
  narrowed: boolean;
  noWorldState: boolean;
  /** There are chapters whose events were never read into the world state. */
  backfillNeeded: boolean;
}

export async function findCandidates(input: DiagnosisInput): Promise<CandidateReport> {
  const { projectPath, staleFields, sceneGraph, assetCards, writtenEpisodes, hasChapters } = input;
  const narrowed = staleFields.every((field) => NARROWABLE_STALE_FIELDS.has(field));
  const { nodes, lines } = narrowed ? findReferring(input) : { nodes: sceneGraph?.nodes ?? [], lines: [] };
  if (nodes.length === 0 && lines.length === 0) {
    return { scenes: [], lines: [], narrowed, noWorldState: false, backfillNeeded: false };
  }

  const patches = (await fetchWorldPatchesViaTool(projectPath)) ?? [];
  const scenes = scenesForPrompt(aheadFirst(nodes, writtenEpisodes), assetCards).map(
    (scene): CandidateScene => ({ ...scene, worldStateSummary: "无", degraded: true }),
  );
  await tellWorld(scenes, patches, assetCards);
  const noWorldState = patches.length === 0;
  return {
    scenes,
    lines: lines.map(({ id, name, topology_role, thread_ref, mice_type }) => ({
      lineId: id,
      ...givenFields({ name, topology_role, thread_ref, mice_type: mice_type || undefined }),
    })),
    narrowed,
    noWorldState,
    backfillNeeded: noWorldState && hasChapters,
  };
}

/** Writes into the scenes how the world stands at each of them. A state that lasts is told once. */
async function tellWorld(
  scenes: readonly CandidateScene[],
  patches: readonly WorldPatch[],
  assetCards: unknown,
): Promise<void> {
  // What is told of the world at a scene takes as much room as the scene itself, or more.
  const told = new Set(fittingScenes(scenes, SCENES_CHARS / 2));
  const plans = new Map<string, string>();
  for (const { cast, title, summary } of told) {
    for (const { id } of cast) plans.set(id, `${plans.get(id) ?? ""}${title}\n${summary}\n`);
  }
  const world = walkThroughWorld(patches, (subjectId, state) => {
    const snapshot = { subjects: [{ subjectId, state, issueCount: 0 }] };
    return JSON.stringify(castStates(snapshot, assetCards, plans.get(subjectId) ?? "").subjects[0]);
  });
  const worldAt = new Map<CandidateScene, SubjectText[]>();
  const inStoryTime = scenes.toSorted((one, other) => one.storyTime - other.storyTime);
  for (const [at, scene] of inStoryTime.entries()) {
    if (at % SCENES_A_TURN === SCENES_A_TURN - 1) await nextTurn();
    if (told.has(scene)) {
      const subjects = world.describeAt(
        scene.storyTime,
        scene.cast.map(({ id }) => id),
      );
      scene.degraded = subjects.length === 0;
      worldAt.set(scene, subjects);
    } else {
      scene.degraded = !world.isKnownAt(scene.storyTime);
      delete scene.worldStateSummary;
    }
  }

  const firstTold = new Map<string, string>();
  for (const scene of told) {
    const subjects = worldAt.get(scene) ?? [];
    const texts = subjects.map(({ subjectId, text }) => {
      const sceneId = firstTold.get(text);
      if (sceneId) return JSON.stringify({ subjectId, state: `同 ${sceneId}` });
      firstTold.set(text, scene.id);
      return text;
    });
    if (texts.length > 0) scene.worldStateSummary = `[${texts.join(",")}]`;
  }
}

/** A prompt cannot hold a long book. What is still to be written can be changed easily, and then what was written last. */
function aheadFirst(scenes: readonly SceneNode[], writtenEpisodes: ReadonlySet<string>): SceneNode[] {
  const isWritten = ({ episodeId = "" }: SceneNode) => writtenEpisodes.has(episodeId);
  return [...scenes.filter((scene) => !isWritten(scene)), ...scenes.filter(isWritten).reverse()];
}

/** Field metadata marks the cards as a whole, so every card of the project counts as changed. */
function findReferring({ sceneGraph, assetCards }: DiagnosisInput): Pick<SceneGraph, "nodes" | "lines"> {
  const cards = new Set(recordsIn(assetCards).map(({ id }) => id));
  const lines = sceneGraph?.lines.filter(({ thread_ref: card }) => card !== undefined && cards.has(card)) ?? [];
  const lineIds = new Set(lines.map(({ id }) => id));
  const nodes = sceneGraph?.nodes.filter(
    ({ assetRefs = [], lineTags }) => assetRefs.some((id) => cards.has(id)) || lineTags.some((id) => lineIds.has(id)),
  );
  return { nodes: nodes ?? [], lines };
}

/** The scenes that one prompt can hold: whole ones, from the first on, and always at least one. */
export function fittingScenes(scenes: readonly CandidateScene[], room = SCENES_CHARS): CandidateScene[] {
  let chars = 0;
  const tooMany = scenes.findIndex((scene, at) => {
    chars += JSON.stringify(scene).length + 1;
    return at > 0 && (chars > room || scene.worldStateSummary === undefined);
  });
  return tooMany < 0 ? [...scenes] : scenes.slice(0, tooMany);
}

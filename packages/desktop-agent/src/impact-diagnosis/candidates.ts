import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type CreativeFieldKey,
  givenFields,
  type PromptScene,
  recordsIn,
  type SceneGraph,
  type SceneLine,
  scenesForPrompt,
} from "@tessary/shared-contracts";
import { fetchWorldPatchesViaTool } from "../chapter-chain/story-reads/world-reads";
import { walkThroughWorld } from "./world-at-scenes";

/** Of the scenes in the diagnosis agent's prompt, as JSON. */
const SCENES_CHARS = 120_000;
/** Looked at without a pause for other work. */
const SCENES_A_TURN = 200;

/** A change of these fields reaches only the scenes that refer to them. */
const NARROWABLE_STALE_FIELDS: ReadonlySet<CreativeFieldKey> = new Set(["asset_cards"]);

export interface DiagnosisInput {
  projectPath: string;
  staleFields: readonly CreativeFieldKey[];
  sceneGraph?: SceneGraph;
  /** As stored. */
  assetCards: unknown;
  hasChapters: boolean;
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
  const { projectPath, staleFields, sceneGraph, assetCards, hasChapters } = input;
  const narrowed = staleFields.every((field) => NARROWABLE_STALE_FIELDS.has(field));
  const { nodes, lines } = narrowed ? findReferring(input) : { nodes: sceneGraph?.nodes ?? [], lines: [] };
  if (nodes.length === 0 && lines.length === 0) {
    return { scenes: [], lines: [], narrowed, noWorldState: false, backfillNeeded: false };
  }

  const patches = (await fetchWorldPatchesViaTool(projectPath)) ?? [];
  const world = walkThroughWorld(patches);
  const scenes = scenesForPrompt(nodes, assetCards).map(
    (scene): CandidateScene => ({ ...scene, worldStateSummary: "无", degraded: true }),
  );
  const told = new Set(fittingScenes(scenes));
  const inStoryTime = scenes.toSorted((one, other) => one.storyTime - other.storyTime);
  for (const [at, scene] of inStoryTime.entries()) {
    if (at % SCENES_A_TURN === SCENES_A_TURN - 1) await nextTurn();
    if (told.has(scene)) {
      const summary = world.describeAt(
        scene.storyTime,
        scene.cast.map(({ id }) => id),
      );
      scene.degraded = summary === undefined;
      if (summary !== undefined) scene.worldStateSummary = summary;
    } else {
      scene.degraded = !world.isKnownAt(scene.storyTime);
      delete scene.worldStateSummary;
    }
  }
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
export function fittingScenes(scenes: readonly CandidateScene[]): CandidateScene[] {
  let chars = 0;
  const tooMany = scenes.findIndex((scene, at) => {
    chars += JSON.stringify(scene).length + 1;
    return at > 0 && (chars > SCENES_CHARS || scene.worldStateSummary === undefined);
  });
  return tooMany < 0 ? [...scenes] : scenes.slice(0, tooMany);
}

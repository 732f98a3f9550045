import {
  type AtomicEditProposal,
  collectCreatedSceneIds,
  expandAtomicEditOp,
  parseDirectorAtomicEdits,
  type SceneGraph,
  sceneGraphSchema,
  validateAtomicEditOps,
} from "@tessary/shared-contracts";
import { keepRegistered } from "../extraction/keep-registered";
import { logger } from "../runs/logger";
import type { DirectorAtomicEdits } from "./director-outcome";
import { placeNewScenes } from "./place-new-scenes";

interface Story {
  episodeId: string;
  sceneGraph?: SceneGraph;
  /** Those of the episode. */
  sceneIds: ReadonlySet<string>;
  /** All that are registered. */
  promiseIds: ReadonlySet<string>;
}

/** The repairs in the director's reply that have a place in the story, tried on a copy of its structure. */
export function chooseAtomicEdits(
  reply: string,
  { episodeId, sceneGraph, sceneIds, promiseIds }: Story,
): DirectorAtomicEdits | undefined {
  const proposed = parseDirectorAtomicEdits(reply);
  const graph = sceneGraph ?? sceneGraphSchema.parse({ updatedBy: "agent" });
  const existing = new Set(graph.nodes.map(({ id }) => id));
  const known = new Set([...sceneIds, ...existing, ...collectCreatedSceneIds(proposed.map(({ op }) => op))]);
  // A scene under an id that is taken would be merged into that scene, and move it out of its own chapter.
  const takesForeignId = ({ op }: AtomicEditProposal) =>
    [...collectCreatedSceneIds([op])].some((id) => existing.has(id) && !sceneIds.has(id));
  const anchored = proposed.filter(
    (proposal) => proposalAnchorsExistingScene(proposal, known) && !takesForeignId(proposal),
  );
  if (anchored.length < proposed.length) {
    const dropped = proposed.length - anchored.length;
    logger.warn(
      { episodeId, dropped, total: proposed.length },
      "director: edits without a place in the story were dropped",
    );
  }
  if (anchored.length === 0) return undefined;

  const proposals = placeNewScenes(anchored, graph, { episodeId, sceneIds });
  const context = { sceneGraph: graph };
  const edits = proposals.map(({ op }) => op);
  const expansions = edits.map((edit) => expandAtomicEditOp(edit, context));
  const validation = validateAtomicEditOps(edits, context);
  if (validation.blockingIssues.length > 0) {
    const codes = validation.blockingIssues.map(({ code }) => code);
    logger.warn({ episodeId, issues: codes.length, codes }, "director: the edits would damage the story's structure");
  }
  return {
    proposals,
    // An edit that is proposed once more changes what the first one has added.
    sceneGraphActions: expansions
      .flatMap(({ sceneGraphActions }) => sceneGraphActions)
      .map((action) =>
        action.op === "add_scene" && existing.has(action.scene.id) ? { ...action, op: "update_scene" } : action,
      ),
    promiseActions: expansions
      .flatMap(({ promiseActions }) => promiseActions)
      .flatMap((action) => keepRegistered(action, promiseIds)),
    validation,
  };
}

/** Whether every scene that the edit hangs on is among `sceneIds`. */
export function proposalAnchorsExistingScene({ op }: AtomicEditProposal, sceneIds: ReadonlySet<string>): boolean {
  return anchorsOf(op).every((id) => sceneIds.has(id));
}

function anchorsOf(edit: AtomicEditProposal["op"]): string[] {
  switch (edit.op) {
    case "add_plot_bridge":
      return [edit.between.fromSceneId, edit.between.toSceneId];
    case "add_suspense":
      return [edit.atSceneId, edit.resolveTowardsSceneId];
    case "add_foreshadow":
      return [edit.plantBeatSceneId, edit.payoffBeatSceneId];
    case "insert_twist":
      return [edit.afterSceneId, ...edit.rewireEdgesTo];
    case "revise_event":
      return [edit.sceneId];
  }
}

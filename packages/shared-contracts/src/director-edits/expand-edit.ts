/*
 * Translates a proposed repair into the actions that the scene graph and the promise registry
 * understand, without applying them. `expandAtomicEditOp` picks the actions by the kind of edit;
 * `join` and `structural` build the edges and the result for it. A repair fills one of the two
 * lists and leaves the other empty. Edge ids are derived from their ends, which is what lets an
 * edit be applied twice.
 */
import type { SceneGraphAction } from "../scene-graph/scene-actions";
import type { SceneEdgeType, SceneGraph } from "../scene-graph/scene-records";
import type { PromiseAction } from "../story-ledgers/promise-records";
import type { AtomicEditOp } from "./edit-operations";

export interface AtomicEditContext {
  /**
   * A batch is expanded against one graph, the one before its edits, so an edit does not see what
   * its neighbours add.
   */
  sceneGraph: SceneGraph;
}

export interface AtomicEditExpansion {
  sceneGraphActions: SceneGraphAction[];
  promiseActions: PromiseAction[];
}

/**
 * Part of the edge's id: with a kind renamed, applying an old edit again would add a second edge.
 */
type EdgeKind = "bridge-in" | "bridge-out" | "suspense-attach" | "suspense" | "twist-in" | "twist-out";

/**
 * The actions that carry out a repair. No id is made up, so that expanding an edit again gives the same actions, and
 * applying it again changes its edges instead of adding more.
 */
export function expandAtomicEditOp(edit: AtomicEditOp, { sceneGraph }: AtomicEditContext): AtomicEditExpansion {
  switch (edit.op) {
    case "add_plot_bridge":
      return structural(
        { op: "add_scene", scene: edit.bridgeScene },
        join("bridge-in", edit.between.fromSceneId, edit.bridgeScene.id),
        join("bridge-out", edit.bridgeScene.id, edit.between.toSceneId),
      );
    case "add_suspense": {
      const { atSceneId, suspenseScene, resolveTowardsSceneId } = edit;
      if (!suspenseScene) return structural(join("suspense", atSceneId, resolveTowardsSceneId, "SUSPENSE"));
      return structural(
        { op: "add_scene", scene: suspenseScene },
        join("suspense-attach", atSceneId, suspenseScene.id),
        join("suspense", suspenseScene.id, resolveTowardsSceneId, "SUSPENSE"),
      );
    }
    case "add_foreshadow": {
      const { promise, plantBeatSceneId, payoffBeatSceneId } = edit;
      // The plant travels with the registration as its first beat; the payoff follows as an action
      // of its own.
      const plant = { kind: "plant", promiseId: promise.id, sceneRef: plantBeatSceneId } as const;
      const payoff = { kind: "payoff", promiseId: promise.id, sceneRef: payoffBeatSceneId } as const;
      return {
        sceneGraphActions: [],
        promiseActions: [
          { type: "add_promise", promise, firstBeat: plant },
          { type: "add_beat", beat: payoff },
        ],
      };
    }
    case "insert_twist": {
      const { afterSceneId, twistScene } = edit;
      // Edges of other types, such as suspense, stay where they are.
      const causes = sceneGraph.edges.filter(({ from, type }) => from === afterSceneId && type === "CAUSAL");
      // Each target gets an edge from the twist even if no causal edge led there before. A target
      // named twice is handled once, and without targets the twist just hangs on its scene.
      return structural(
        { op: "add_scene", scene: { ...twistScene, outcomeType: twistScene.outcomeType ?? "反转" } },
        join("twist-in", afterSceneId, twistScene.id),
        ...[...new Set(edit.rewireEdgesTo)].flatMap((target) => [
          ...causes.filter(({ to }) => to === target).map(({ id }) => ({ op: "remove_edge", id }) as const),
          join("twist-out", twistScene.id, target),
        ]),
      );
    }
    case "revise_event":
      // The id comes last so that it overrides one in the patch.
      return structural({ op: "update_scene", scene: { ...edit.patch, id: edit.sceneId } });
  }
}

/** The scenes that the edits bring into the story. */
export function collectCreatedSceneIds(edits: readonly AtomicEditOp[]): Set<string> {
  const ids = new Set<string>();
  for (const edit of edits) {
    if (edit.op === "add_plot_bridge") ids.add(edit.bridgeScene.id);
    else if (edit.op === "insert_twist") ids.add(edit.twistScene.id);
    else if (edit.op === "add_suspense" && edit.suspenseScene) ids.add(edit.suspenseScene.id);
  }
  return ids;
}

/**
 * For example "bridge-in:s1->new". The kind keeps apart edges of different purpose between the
 * same two scenes.
 */
export function edgeId(kind: EdgeKind, from: string, to: string): string {
  return `${kind}:${from}->${to}`;
}

function join(kind: EdgeKind, from: string, to: string, type: SceneEdgeType = "CAUSAL"): SceneGraphAction {
  return { op: "add_edge", edge: { id: edgeId(kind, from, to), from, to, type } };
}

function structural(...sceneGraphActions: SceneGraphAction[]): AtomicEditExpansion {
  return { sceneGraphActions, promiseActions: [] };
}

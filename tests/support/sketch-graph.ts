import {
  type SceneGraph,
  type SceneLine,
  type SceneNode,
  sceneGraphSchema,
} from "../../packages/shared-contracts/src/scene-graph/scene-records";

interface Sketch {
  /** Scene ids with the fields that matter. */
  scenes?: Record<string, Partial<SceneNode>>;
  /** "A>B" is a causal edge, "A~B" one of suspense; each text is also the edge's id. */
  edges?: string[];
  /** Line ids with the fields that matter. */
  lines?: Record<string, Partial<SceneLine>>;
  overrides?: SceneGraph["art_overrides"];
}

/** A small scene graph for a test. */
export function sketchGraph({ scenes = {}, edges = [], lines = {}, overrides = [] }: Sketch): SceneGraph {
  return sceneGraphSchema.parse({
    nodes: Object.entries(scenes).map(([id, fields]) => ({
      id,
      storyTime: 0,
      presentationOrder: { chapter: 0, pos: 0 },
      ...fields,
    })),
    edges: edges.map((id) => {
      const [from, to] = id.split(/[>~]/);
      return { id, from, to, type: id.includes("~") ? "SUSPENSE" : "CAUSAL" };
    }),
    lines: Object.entries(lines).map(([id, fields]) => ({ id, name: id, ...fields })),
    art_overrides: overrides,
  });
}

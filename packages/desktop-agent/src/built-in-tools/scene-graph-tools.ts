import { sceneGraphActionSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { joinAlikeActions } from "./join-alike-actions";

/** The graph of scenes. */
export const sceneGraphTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "scene_graph_read",
    class: "read",
    description:
      "Read the project scene-graph (multi-line narrative structure from project.yaml: scenes, edges, lines, art_overrides).",
    parameters: z.object({
      episodeId: z
        .string()
        .min(1)
        .describe(
          "Only the scenes of this episode and those tied to them, with the outline of the episode. Prefer it when you work on one chapter: without it a long graph comes back cut to the scenes told last",
        )
        .optional(),
    }),
  }),
  remoteToolProxy({
    id: "scene_graph_update",
    class: "read",
    description:
      "Propose bounded edits to the scene-graph: add, update or remove scenes, edges and lines, or fork an IF branch. Does NOT apply directly — produces a patch for user review, and validation runs on the staged graph. Prefer a few bounded operations to rewriting the whole graph: they can be reviewed and reverted one by one. When you add or update a scene, list in assetRefs the asset cards involved (characters, places, props, organizations), so that ripple-impact diagnosis can trace which scenes a changed card affects.",
    parameters: z.object({
      actions: z.array(joinAlikeActions(sceneGraphActionSchema)).describe(
        `Applied in order. add_* takes a partial record and fills in defaults; an edge needs id, from, to and type, a line id and name. An id that another scene, edge or line has is refused. update_* merges a partial record by id. remove_* filters by id; the edges of a removed scene go with it. fork_branch copies what follows fork_from_scene_id into a new line.
Scene: lineTags = ids of its lines; episodeId = the episode that tells it, without which it belongs to no chapter; storyTime = its place on the story's own timeline; presentationOrder = where the reader meets it (a flashback is where the two disagree); presentationSpans = the episodes of a scene told across several; role marks anchors; outcomeType = what comes of the protagonist's attempt; pacingRole = its part in the rise and fall of tension.
Edge: CAUSAL = from leads to to; SUSPENSE = a hook laid in from is resolved in to.
Line: topology_role = how it relates to the others; convergence_target = the scene it leads to; visibility = open, or hidden from the reader until target.`,
      ),
    }),
  }),
];

/*
 * Answers two questions about what characters know: one character's cognition, or that of all
 * characters at one story time. Both tools read their parameters through the same wrapper, which
 * turns a thrown refusal into a validation issue, then list patches of the cognitive axis and fold
 * them into states. The reply carries a text block for the model and the whole cognition as
 * metadata. An empty result is a normal answer with ok set to true, not a failure.
 */
import {
  compileCognitionForScene,
  errorMessage,
  getCognitionAtTime,
  isFilledText,
  type ReducedState,
  type WorldPatch,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import { listPatchesInTurns } from "./in-turns";
import { jsonBlock, outdatedNote, stateBlock, stateLabel, type WorldToolNeeds, worldTool } from "./world-tool";

export function createCognitionTools(needs: WorldToolNeeds): [toolId: string, handler: ToolHandler][] {
  const { worldStore } = needs;
  return [
    worldTool(needs, {
      toolId: "query_cognition",
      parameters: parametersReadBy(({ characterSubjectId, at }) => {
        // The throw doesn't escape: parametersReadBy catches it and reports its message as a
        // validation issue.
        if (!isFilledText(characterSubjectId)) {
          throw new Error("'characterSubjectId' is required (non-empty string — the character subject id)");
        }
        return { characterSubjectId, at: readOptionalStoryTime("query_cognition", at) };
      }),
      failure: { output: "认知查询失败", reason: "cognition_query_failed" },
      subject: ({ characterSubjectId }) => ({ characterSubjectId }),
      work({ characterSubjectId, at }, { projectId }) {
        // Without `at` the query stays unbounded and the metadata reports null, whereas the graph
        // tool below settles on the latest story time first.
        const patches = worldStore.listWorldPatches(projectId, characterSubjectId, at, "cognitive");
        const cognition = getCognitionAtTime(patches, characterSubjectId, at);
        const isEmpty = Object.keys(cognition).length === 0;
        const narrowing = "旧事可用 query_story 查原文。";
        const nothing = "_暂无认知状态数据（该角色在该 storyTime 前无认知轴 patches）。_";
        // The outdated note belongs to the filled branch only, since `+` binds tighter than the
        // conditional: an empty cognition gets the plain sentence without it.
        return {
          title: `query_cognition: ${characterSubjectId}`,
          output: `## ${characterSubjectId} 在 ${stateLabel(at)} 的认知\n${isEmpty ? nothing : stateBlock(cognition, narrowing) + outdatedNote(worldStore, projectId)}`,
          metadata: { ok: true, characterSubjectId, at: at ?? null, cognition },
        };
      },
    }),
    worldTool(needs, {
      toolId: "query_cognition_graph",
      parameters: parametersReadBy(({ at }) => ({ at: readOptionalStoryTime("query_cognition_graph", at) })),
      failure: { output: "认知图查询失败", reason: "cognition_graph_query_failed" },
      async work({ at }, { projectId }) {
        // `??` keeps a given 0, which is a valid story time. Undefined after this line means that
        // the store has no latest time either, so there is nothing to compile.
        const storyTime = at ?? worldStore.latestStoryTime(projectId);
        if (storyTime === undefined) {
          return {
            title: "query_cognition_graph",
            output: "暂无认知状态数据（项目无 world-state patches）。",
            metadata: { ok: true, at: null, characterCount: 0, cognition: {} },
          };
        }
        const patches = await listPatchesInTurns(worldStore, projectId, { at: storyTime, axis: "cognitive" });
        const cognition = compileCognitionForScene({ storyTime }, patches) ?? {};
        const characterCount = Object.keys(cognition).length;
        // The metadata holds every character found, even where latestMinds leaves some out of the
        // text to keep it within bounds.
        return {
          title: `query_cognition_graph (storyTime ${storyTime}, ${characterCount} character(s))`,
          output:
            characterCount === 0
              ? `storyTime ${storyTime} 前无角色认知数据。`
              : `## storyTime ${storyTime} 的角色认知图\n${latestMinds(cognition, patches)}${outdatedNote(worldStore, projectId)}`,
          metadata: { ok: true, at: storyTime, characterCount, cognition },
        };
      },
    }),
  ];
}

/** Parameters with refusals of their own, which name the tool. */
function parametersReadBy<Parameters>(read: (given: Record<string, unknown>) => Parameters) {
  // The loose object lets unknown keys through to `read`, so that each tool decides for itself
  // what to refuse and in which words. Zod would not catch an error thrown inside a transform,
  // hence the try. NEVER only satisfies the return type, as the added issue already makes the
  // parse fail.
  return z.looseObject({}).transform((given, context) => {
    try {
      return read(given);
    } catch (error) {
      context.addIssue({ code: "custom", message: errorMessage(error) });
      return z.NEVER;
    }
  });
}

/** Models write null for what they leave out. */
function readOptionalStoryTime(toolId: string, at: unknown): number | undefined {
  if (at === undefined || at === null) return undefined;
  // Nothing is coerced: the string "3" is refused just as 2.5 is.
  if (!Number.isInteger(at)) throw new Error(`${toolId}: 'at' must be an integer storyTime ordinal`);
  if (Number(at) < 0) throw new Error(`${toolId}: 'at' must be non-negative`);
  return Number(at);
}

/** The characters in their own order. Where there are too many, those who learnt something last. */
function latestMinds(cognition: Record<string, ReducedState>, patches: readonly WorldPatch[]): string {
  // A later patch overwrites the place of an earlier one, so each subject keeps the position of
  // its last patch. For patches of a, b, a the map holds a at 2 and b at 1, and a sorts after b.
  const lastLearnt = new Map(patches.map(({ subjectId }, place) => [subjectId, place]));
  const byRecency = Object.keys(cognition).sort((a, b) => (lastLearnt.get(a) ?? 0) - (lastLearnt.get(b) ?? 0));
  return latestWithinBounds(
    byRecency,
    (kept) => {
      // `kept` comes in order of recency. Filtering the original entries brings back the order of
      // `cognition`, so the trimming changes who is shown but not the sequence.
      const shown = new Set(kept);
      return jsonBlock(Object.fromEntries(Object.entries(cognition).filter(([subjectId]) => shown.has(subjectId))));
    },
    "可用 query_cognition 查单个角色。",
  );
}

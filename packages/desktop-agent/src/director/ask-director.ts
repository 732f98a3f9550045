/*
 * Asks the director agent for a chapter's plan and works the reply into the run's artifacts. The
 * prompt is described from those artifacts, and the one reply is then read for release entries,
 * emotion, scene edits and decisions. Release map and emotion replace their artifacts in place;
 * with `autoApplyFlag` the map and the curve also go to their update tools, and `landedFields`
 * names those that were stored. Scene edits are chosen here but not applied, only returned.
 */
import { type ChapterBrief, recordOf, recordsIn, scenesOfEpisode } from "@tessary/shared-contracts";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext } from "../contracts/tool";
import type { AllowedTools } from "../contracts/tool-ids";
import { callTool } from "../tools/call-tool";
import { chooseAtomicEdits } from "./choose-edits";
import { describeChapter } from "./describe-chapter";
import type { DirectorOutcome, PlannedFieldKey } from "./director-outcome";
import { type ChangedPlan, planEmotion, planInfoRelease } from "./plan-fields";
import { registerDecisions } from "./register-decisions";

const READING_TOOLS: AllowedTools = ["query_cognition", "query_cognition_graph"];
/**
 * Serves twice: as the additional tools of a director that may store, and as the way `hasLanded`
 * finds the tool for a field.
 */
const PLAN_TOOLS = { info_release_map: "info_release_map_update", emotion_curve: "emotion_curve_update" } as const;

/**
 * Has the director plan the chapter, and puts the plan into `initialArtifacts`: the chapter's run follows it, whatever the
 * author still has to accept. Never throws: without a director the chapter is written as it was planned before.
 */
export async function dispatchDirectorAndAuthorInfoRelease(
  episodeId: string,
  leaderBrief: ChapterBrief | undefined,
  initialArtifacts: Record<string, unknown>,
  context: ToolContext,
  autoApplyFlag: boolean,
  episodeOutlines: unknown,
): Promise<DirectorOutcome | undefined> {
  if (!context.skillExecutor) return undefined;
  const sceneGraph = readSceneGraph(initialArtifacts.scene_graph);
  const scenes = scenesOfEpisode(sceneGraph, episodeId);
  const chapter = { episodeId, sceneIds: new Set(scenes.map(({ id }) => id)) };
  const { content: reply } = await askAgent(context, "director-agent", {
    variables: await describeChapter({
      ...chapter,
      projectPath: context.projectPath,
      brief: leaderBrief,
      scenes,
      episodeOutlines,
      artifacts: initialArtifacts,
      autoApply: autoApplyFlag,
    }),
    allowedTools: autoApplyFlag ? [...READING_TOOLS, ...Object.values(PLAN_TOOLS)] : READING_TOOLS,
    warning: "write_chapter: director failed → the chapter is written without it",
    details: { episodeId },
  });
  // Nothing has been written to `initialArtifacts` up to here, so a failed director leaves them
  // untouched.
  if (reply === undefined) return undefined;

  const release = planInfoRelease(reply, initialArtifacts.info_release_map, chapter);
  const emotion = planEmotion(reply, initialArtifacts.emotion_curve, chapter);
  // Set before anything is stored and whether or not that succeeds: a plan that the tool refuses
  // still guides this chapter.
  if (release) initialArtifacts.info_release_map = release.merged;
  if (emotion.curve) initialArtifacts.emotion_curve = emotion.curve.merged;
  if (emotion.target) initialArtifacts.director_emotion_target = emotion.target;

  const landedFields: PlannedFieldKey[] = [];
  if (autoApplyFlag) {
    if (await hasLanded("info_release_map", release, context)) landedFields.push("info_release_map");
    if (await hasLanded("emotion_curve", emotion.curve, context)) landedFields.push("emotion_curve");
  }
  // Ids come from the run's artifacts, not from the stored story; a promise missing there is
  // treated as new.
  const registered = recordsIn(recordOf(initialArtifacts.promise_registry)?.promises);
  const promiseIds = new Set(registered.map(({ id }) => String(id)));
  const atomicEdits = chooseAtomicEdits(reply, { ...chapter, sceneGraph, promiseIds });
  const decisions = await registerDecisions(reply, initialArtifacts.story_decisions, context, autoApplyFlag);
  const hasPlanned = release ?? emotion.curve ?? emotion.target ?? atomicEdits;
  // An emotion target alone is enough for an outcome, though it has no field there. Only a reply
  // without any plan, edit or decision ends as undefined.
  if (!hasPlanned && Object.keys(decisions).length === 0) return undefined;
  return {
    infoReleaseMap: release?.merged,
    emotionCurve: emotion.curve?.merged,
    landedFields,
    atomicEdits,
    ...decisions,
  };
}

/** Stores the director's part of a plan. What the tool refuses is left to the author. */
async function hasLanded(
  field: PlannedFieldKey,
  plan: ChangedPlan<unknown> | undefined,
  context: ToolContext,
): Promise<boolean> {
  // The reply changed nothing in this field, so there is nothing to store and it is not reported
  // as landed.
  if (!plan) return false;
  const warning = `director: ${PLAN_TOOLS[field]} failed → the plan waits for the author`;
  const caller = { projectPath: context.projectPath, context, warning };
  const { metadata } = await callTool(PLAN_TOOLS[field], { actions: plan.actions, autoApply: true }, caller);
  // Only an explicit `ok: true` counts; missing metadata means that the plan has not landed.
  return metadata?.ok === true;
}

/*
 * Lets the director plan a chapter, lands the edits it proposes, and fills the run's artifacts
 * with what is known of the story. The artifacts object is shared and changed in place, while the
 * returned value carries just the director's outcome and what became of the edits. The order
 * counts: landing may put a new scene graph into the artifacts, and the story context is then
 * computed from them. A run read back from disk takes a second way in, which builds fresh
 * artifacts from the project and lays the kept ones over them.
 */
import { assembleChapterChainArtifacts } from "@tessary/shared-contracts";
import { fetchLatestArcSnapshotProjection } from "../arc-audit/read-ledger";
import { findWaitingChapter } from "../chapter-candidates/waiting-chapters";
import { resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { castRelations } from "../chapter-chain/draft/cast-relations";
import { fetchPresenceSignalViaTool } from "../chapter-chain/story-reads/world-reads";
import { withAuthorsWords } from "../chapter-runs/chain-start";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { dispatchDirectorAndAuthorInfoRelease } from "../director/ask-director";
import type { DirectorAtomicEdits, DirectorOutcome } from "../director/director-outcome";
import {
  type AtomicEditApplyOutcome,
  applyDirectorAtomicEdits,
  buildRevisionCommitMessage,
  buildStructuralEditIntent,
  commitRevisionNode,
} from "../director/land-edits";
import { buildProjectTheme } from "../director/project-theme";
import { throwIfAborted } from "../runs/abort";
import { logger } from "../runs/logger";
import { buildStyleContext, readStyleCardBody } from "../style-card/style-context";
import type { ChapterCall } from "./chapter-call";
import { loadChainProjectInput } from "./chapter-project";
import { PLAN_HASH_KEY, planHashOf } from "./paused-run";

/** What the director leaves for the author. */
export interface DirectorWork extends Partial<DirectorOutcome>, AtomicEditApplyOutcome {}

/** Lets the director plan the chapter, and adds to the run's artifacts what the story knows so far. */
export async function prepareArtifacts(call: ChapterCall): Promise<DirectorWork> {
  const { episodeId, brief, artifacts, context, mode, project } = call;
  const outcome = await dispatchDirectorAndAuthorInfoRelease(
    episodeId,
    brief,
    artifacts,
    context,
    mode === "auto",
    project.episode_outlines,
  );
  // A stop that came while the director was at work is noticed here, before any of its edits can
  // change the project.
  throwIfAborted(context.abort);
  const edits = outcome?.atomicEdits && (await landEdits(call, outcome.atomicEdits));
  // Comes after the landing, because the cast relations and the plan hash are computed from the
  // artifacts, whose scene graph the landing may have replaced.
  await addStoryContext(call);
  // The run that is given up for this one waits until then.
  throwIfAborted(context.abort);
  // Either part may be undefined, which spreads to nothing, so a director without a result gives
  // an empty object. The fields of the landing win over fields of the same name in the outcome.
  return { ...outcome, ...edits };
}

async function landEdits(
  { episodeId, mode, context, artifacts }: ChapterCall,
  edits: DirectorAtomicEdits,
): Promise<AtomicEditApplyOutcome> {
  const { proposals, validation } = edits;
  const proposalCount = proposals.length;
  // One blocking issue holds back the whole set. The chapter then goes on with the scene graph it
  // had, since an empty outcome is returned instead of an error.
  if (!validation.valid) {
    const codes = validation.blockingIssues.map(({ code }) => code);
    logger.warn(
      { episodeId, issues: codes.length, codes },
      "write_chapter: director's edits are blocked → none landed",
    );
    return {};
  }
  const isDirect = mode === "auto";
  const applied = await applyDirectorAtomicEdits(edits, isDirect, context);
  const { sceneGraphRefreshed } = applied;
  // A missing graph is the sign that nothing has landed. The artifacts stay as they were, but the
  // outcome is still handed back so that the reply can tell of the proposals.
  if (!sceneGraphRefreshed) {
    const reason = isDirect ? "the tool was missing, refused or failed" : "they wait for the author";
    logger.info({ episodeId, proposalCount, reason }, "write_chapter: director's edits not landed");
    return applied;
  }
  // From here on the run reads the new structure from its artifacts; without this line it would go
  // on with the graph from before the edits.
  artifacts.scene_graph = sceneGraphRefreshed;
  artifacts.revision_intent = buildStructuralEditIntent();
  const sceneCount = sceneGraphRefreshed.nodes.length;
  logger.info({ episodeId, sceneCount, proposalCount }, "write_chapter: the chapter follows the director's structure");
  await commitRevisionNode(buildRevisionCommitMessage("结构编辑", "Director-atomic-edit"), context);
  return applied;
}

/** A run that was kept on disk lacks the story, which may have changed meanwhile. */
export async function completeStory(run: RunSnapshot): Promise<void> {
  const { artifacts: former, projectPath } = run;
  const episodeId = resolveEpisodeId(former.chapter_brief_input);
  // The test is for the key, not its value: a snapshot that has scene_graph counts as complete and
  // is left alone. So is one whose brief yields no episode.
  if (episodeId === undefined || Object.hasOwn(former, "scene_graph")) return;
  const project = await loadChainProjectInput(projectPath);
  if (!project) return;
  const artifacts = { ...assembleChapterChainArtifacts(project, episodeId) };
  await addStoryContext({ artifacts, project, episodeId, context: { projectPath } });
  // The kept values are spread last and win over the fresh ones. Feedback or a plan hash stored
  // with the run therefore survives, while a key that it lacks, such as the scene graph, comes
  // from the project as it is now.
  run.artifacts = { ...artifacts, ...former };
}

/**
 * Narrower than a whole call, so that a run read from disk, which has no more context than its
 * project path, can be given the same story.
 */
interface StoryCall extends Pick<ChapterCall, "artifacts" | "project" | "episodeId"> {
  context: Pick<ChapterCall["context"], "projectPath">;
}

/** What the writer and the reviewers are told of the story beside its plan. */
async function addStoryContext({ artifacts, context, project, episodeId }: StoryCall): Promise<void> {
  const { projectPath } = context;
  // The episode id stands in for the chapter id too, as no chapter id is passed in here.
  const waiting = findWaitingChapter(projectPath, { chapterId: episodeId, episodeId });
  const styleCard = await readStyleCardBody(projectPath);
  const { growth_curve, outlinePhases, writing_style } = project;
  // The values are all worked out before the first one is written. The plan hash thus sees the
  // artifacts without these additions, and a read that fails leaves the artifacts untouched. For
  // the style, a card with text wins over the author's words on it; an empty card falls through to
  // them.
  const additions = {
    [PLAN_HASH_KEY]: planHashOf(artifacts),
    style_context: (styleCard && buildStyleContext(styleCard)) || (writing_style && `作者定的文风：${writing_style}`),
    cast_relations: castRelations(artifacts, project.relationship_graph),
    presence_signal: await fetchPresenceSignalViaTool(projectPath),
    growth_curve,
    project_theme: buildProjectTheme(project),
    outline_phases: outlinePhases,
    revision_feedback: waiting?.isCorrected ? withAuthorsWords(waiting.data.candidate.content) : undefined,
    arc_snapshot: await fetchLatestArcSnapshotProjection(projectPath),
  };
  // An undefined value is skipped and leaves an existing artifact in place, whereas null or an
  // empty string would replace it.
  for (const [artifact, value] of Object.entries(additions)) if (value !== undefined) artifacts[artifact] = value;
}

/*
 * Runs the chapter chain for one episode straight from a request. The handler checks the input and
 * the path, then holds the project's folder under a lease id while start loads the project,
 * confirms that the episode can be written and gathers the artifacts. After that, write runs the
 * chain, settles an escalation, persists an accepted chapter and clears up after the run.
 * Obstacles found on the way come back as refusals, and an error thrown inside write is logged,
 * told to the page and turned into a refusal as well.
 */
import { randomUUID } from "node:crypto";
import { type ChainRunSummary, createAcceptBuilder, deriveCheckpointPolicy } from "@tessary/desktop-agent";
import {
  assembleChapterChainArtifacts,
  chapterToWrite,
  errorMessage,
  findReadinessGap,
  type RunChapterChainInput,
  runChapterChainInputSchema,
  validationIssues,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { AgentHost } from "../agent/agent-host";
import { whileHoldingFolder } from "../agent/project-run";
import {
  CHAIN_RUN_LEASE_ID,
  type ChapterRun,
  loadProjectForRun,
  makeChainEventSender,
  type ProjectLoadingNeeds,
  pathRejection,
  projectBusy,
  type RefusedRun,
  refuse,
  runChain,
  tellRunEnded,
} from "./chapter-run";
import { handleEscalateAutoTrust } from "./escalation-trust";
import {
  forgetFailedRun,
  forgetFinishedRun,
  landText,
  type PersistenceNeeds,
  persistChapterAcceptIfNeeded,
} from "./persist-accepted";
import { fetchStoryContext, type StoryContextNeeds } from "./story-context";

export type RunChapterNeeds = PersistenceNeeds &
  ProjectLoadingNeeds &
  StoryContextNeeds & {
    agentHost: AgentHost;
    channels: Pick<DesktopChannels, "push">;
    allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  };

/** The agent's name of the sessions that runs outside any conversation are filed under. */
export const RUN_SESSION_AGENT = "chapter-chain-dogfood";
const TAG = "tessary:run-chapter-chain";

/** Writes the chapter of one episode outside any conversation. */
export function createRunChapter(needs: RunChapterNeeds) {
  const { agentHost, allowedPaths, log } = needs;
  return async (input: unknown): Promise<ChainRunSummary | RefusedRun> => {
    const request = runChapterChainInputSchema.safeParse(input);
    if (!request.success) return refuse(...validationIssues(request.error));
    const { projectPath } = request.data;
    const rejection = pathRejection(allowedPaths, projectPath);
    if (rejection) return refuse(rejection);

    // The folder is held under an id made for this request alone. It is not the id of the session
    // that start creates later, because the folder has to be held before a session exists.
    const sessionId = `${CHAIN_RUN_LEASE_ID}:${randomUUID()}`;
    return whileHoldingFolder(
      agentHost,
      { projectPath, sessionId },
      {
        // This signal becomes the run's stop, which write looks at again before each step that
        // could still change the outcome or the chapter.
        work: () => agentHost.whileProjectStands(projectPath, ({ signal }) => start(needs, request.data, signal)),
        refuse(held) {
          log.info({ projectPath, heldBy: held.sessionId }, "chapter run rejected: another run active in this project");
          return refuse(projectBusy(held));
        },
      },
    );
  };
}

async function start(
  needs: RunChapterNeeds,
  { projectPath, episodeId, chapterBrief: brief, chapterId: directChapterId, autonomy }: RunChapterChainInput,
  stop: AbortSignal,
): Promise<ChainRunSummary | RefusedRun> {
  const loaded = await loadProjectForRun(needs, projectPath);
  if ("refusal" in loaded) return refuse(loaded.refusal);
  const { document } = loaded;
  // The check gets the same document, episode and chapter id as the accept builder below, so both
  // speak of the same target.
  const { refusal } = chapterToWrite(document, episodeId, directChapterId);
  if (refusal) return refuse(refusal);
  // The story decisions are kept under novel, while the artifacts expect them at the top level, so
  // they are lifted there. A project without a novel passes undefined.
  const artifacts = assembleChapterChainArtifacts(
    { ...document, story_decisions: document.novel?.story_decisions },
    episodeId,
    brief,
  );
  const gap = findReadinessGap(artifacts);
  if (gap) return refuse(gap.text);

  // The checks on the request and the project are all behind us here, so none of their refusals
  // leaves an unused session.
  const runtime = needs.agentHost.getAgentRuntime();
  const session = runtime.createSession({ agentName: RUN_SESSION_AGENT, projectPath, mode: autonomy });
  const run: ChapterRun = {
    runtime,
    sessionId: session.id,
    projectPath,
    brief,
    policy: deriveCheckpointPolicy(session.permissionMode),
    acceptance: createAcceptBuilder({ document, episodeId, directChapterId }),
    emitChainEvent: makeChainEventSender(needs.channels, session.id, projectPath),
    stop,
    tag: TAG,
    // The arrow names run before its literal is complete. That works because run is read only when
    // landText is called, so nothing may call it while the object is still being built.
    landText: (record) => landText(needs, run, record),
  };
  const context = await fetchStoryContext(needs, projectPath);
  try {
    // The context is spread last, so its presence_signal and style_context win over artifacts of
    // the same name.
    return await write(needs, run, { ...artifacts, ...context }, episodeId);
  } catch (error) {
    const err = errorMessage(error);
    needs.log.error({ projectPath, sessionId: session.id, err }, "chapter chain failed");
    // The page follows the session by its events and does not see the returned refusal, so the end
    // is sent separately.
    tellRunEnded(run.emitChainEvent, "error");
    return refuse(`chapter chain failed: ${err}`);
  }
}

async function write(
  needs: RunChapterNeeds,
  run: ChapterRun,
  artifacts: Readonly<Record<string, unknown>>,
  episodeId: string,
): Promise<ChainRunSummary> {
  const { log } = needs;
  const { projectPath, sessionId, stop } = run;
  let summary = await runChain(run, artifacts);
  let isTrusted = false;
  // A stopped run keeps its escalation undecided: accepting it now would go against the stop.
  if (summary.routeDecision?.decision === "escalate_user" && !stop.aborted) {
    const escalation = await handleEscalateAutoTrust(log, run, summary);
    summary = escalation.summary;
    isTrusted = escalation.action === "accept";
  }
  // The signal is read afresh because a stop may have come while the escalation was being handled.
  // Without an escalation, isTrusted stays false.
  if (!stop.aborted) await persistChapterAcceptIfNeeded(needs, run, summary, { mode: "direct", isTrusted });
  // Both clean-ups run after a stop too, and they get the summary as the escalation left it, not
  // the one that runChain first returned.
  forgetFinishedRun(run, summary);
  forgetFailedRun(needs, run, summary, episodeId);
  const { status, chapterPersisted, errors } = summary;
  log.info({ projectPath, sessionId, status, chapterPersisted, errors }, "chapter chain run ended");
  return summary;
}

/*
 * Has one saved chapter read again by the agent runtime and returns the outcome as a value. The
 * outer function validates the request and the path, then takes the project folder, so that a run
 * already at work there leads to a refusal. The inner function plans the chapter, opens a session,
 * lets the runtime read the text and stages the patches that come of it. Refusals, and errors
 * thrown during that work, come back as `ok: false` with a reason. The session lives only as long
 * as the reading.
 */
import { randomUUID } from "node:crypto";
import type { ReExtractResult } from "@tessary/desktop-agent";
import {
  errorMessage,
  type ReExtractChapterInput,
  reExtractChapterInputSchema,
  validationIssues,
} from "@tessary/shared-contracts";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { planWrittenChapter } from "../../workspace/project-document/plan-written-chapter";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { AgentHost } from "../agent/agent-host";
import { whileHoldingFolder } from "../agent/project-run";
import { CHAIN_RUN_LEASE_ID, pathRejection, projectBusy } from "./chapter-run";
import { type StorySyncFeedbackNeeds, stageStorySyncFeedback } from "./story-sync-feedback";

export interface ReExtractNeeds extends StorySyncFeedbackNeeds {
  agentHost: AgentHost;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  projectDocuments: ProjectDocuments;
}

/** Has the ledgers read a chapter anew, as it lies on disk. */
export function createReExtractChapter(needs: ReExtractNeeds) {
  const { agentHost, allowedPaths, log } = needs;
  return async (input: unknown): Promise<ReExtractResult> => {
    const request = reExtractChapterInputSchema.safeParse(input);
    if (!request.success) return { ok: false, reason: validationIssues(request.error).join("; ") };
    const { projectPath, chapterId } = request.data;
    const assertSafePath = (path: string) => {
      allowedPaths.assertSafePath(path);
      // The session that is about to be made would begin the folder of a deleted project anew.
      assertProjectFolder(path);
    };
    const rejection = pathRejection({ assertSafePath }, projectPath);
    if (rejection) return { ok: false, reason: rejection, chapterId };

    // The random suffix gives each request a holder id of its own, so two requests for the same
    // chapter are never taken for one holder. This id belongs to the folder alone; the agent
    // session made later has another.
    const holder = { projectPath, sessionId: `${CHAIN_RUN_LEASE_ID}:${randomUUID()}` };
    return whileHoldingFolder<ReExtractResult, ReExtractResult>(agentHost, holder, {
      work: () => agentHost.whileProjectStands(projectPath, (stop) => reExtract(needs, request.data, stop)),
      refuse(held) {
        log.info({ projectPath, chapterId, heldBy: held.sessionId }, "re-extraction rejected: another run at work");
        return { ok: false, reason: projectBusy(held), chapterId };
      },
    });
  };
}

async function reExtract(
  needs: ReExtractNeeds,
  { projectPath, chapterId, autonomy: permissionMode }: ReExtractChapterInput,
  stop: AbortController,
): Promise<ReExtractResult> {
  const { agentHost, projectDocuments, log } = needs;
  const runtime = agentHost.getAgentRuntime();
  // Stays undefined until a session exists, so `finally` has nothing to clean up when the planning
  // refuses or throws.
  let sessionId: string | undefined;
  try {
    const refusal = await planWrittenChapter(projectDocuments, projectPath, chapterId);
    if (refusal) return { ok: false, reason: refusal, chapterId };
    sessionId = runtime.createSession({ agentName: "chapter-reextract", projectPath, mode: permissionMode }).id;
    agentHost.registerStreamAbortController(sessionId, stop);
    let result = await runtime.reExtractChapter(sessionId, { chapterId, abort: stop.signal });
    // Patches are staged only after a successful reading that was not stopped. In the merge below,
    // fields from the staging replace fields of the same name from the reading.
    if (result.ok && result.storySync && !stop.signal.aborted) {
      const { runId, patches } = result.storySync;
      const chapter = { chapterId: result.chapterId ?? chapterId, projectPath, sessionId, permissionMode };
      result = {
        ...result,
        ...(await stageStorySyncFeedback(needs, { runId, patches, ...chapter, stop: stop.signal })),
      };
    }
    const { ok, reason, stats } = result;
    log.info({ projectPath, chapterId, ok, reason, ...stats }, "chapter re-extraction ended");
    return result;
  } catch (error) {
    const err = errorMessage(error);
    log.error({ projectPath, chapterId, err }, "chapter re-extraction failed");
    return { ok: false, reason: `chapter re-extract failed: ${err}`, chapterId };
  } finally {
    // Runs after a success, a failure and a stop alike. The controller is taken off before the
    // session that it is registered under is deleted.
    if (sessionId !== undefined) {
      agentHost.unregisterStreamAbortController(sessionId, stop);
      forgetSession(needs, sessionId);
    }
  }
}

/**
 * Called from a `finally` block, where a thrown error would replace the result already on its way
 * to the caller. A failed deletion is therefore only logged.
 */
function forgetSession({ agentHost, log }: ReExtractNeeds, sessionId: string): void {
  try {
    agentHost.getAgentRuntime().deleteSession(sessionId);
  } catch (err) {
    log.warn({ sessionId, err }, "session of a re-extraction could not be deleted");
  }
}

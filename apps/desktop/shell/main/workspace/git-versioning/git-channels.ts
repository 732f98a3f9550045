/*
 * Answers the pages' requests on the git: channels with the version operations. Each request
 * passes one wrapper that checks the project path, runs the operation and logs a failure.
 * Questions then get a fixed fallback, while changes pass the error on to the page. Checkout and
 * restore can replace the project document, so they run under the project lock and afterwards
 * inform the document store, the pages and, without waiting, the ledgers.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { RequestArguments, RequestChannel, RequestReply } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import type { ProjectDocuments } from "../project-document/project-documents";
import { withProjectLock } from "../project-document/project-lock";
import type { GitVersioning } from "./git-versioning";
import { chaptersReplacedBy } from "./replaced-chapters";

const DEFAULT_DEPTH = 50;

export interface GitChannelsNeeds {
  versions: GitVersioning;
  projectDocuments: Pick<ProjectDocuments, "notePlanChosen">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  degradeMentionLedgerForChapterFile?(projectDir: string, chapterId: string): Promise<void>;
  /** Tells the ledgers which of their chapters the project has no more. */
  noteGoneChapters?(projectDir: string): Promise<void>;
  log: Logger;
}

type GitChannel = Extract<RequestChannel, `git:${string}`>;
type Answer<Channel extends GitChannel> = (...args: RequestArguments<Channel>) => Promise<RequestReply<Channel>>;

/** A question that cannot be answered gets a harmless reply; a change that fails rejects the page's request. */
export function registerGitIpc(channels: DesktopChannels, needs: GitChannelsNeeds): void {
  const { versions, projectDocuments, allowedPaths, toolEvents, log } = needs;
  /** `labels` name the leading arguments in the log. */
  const register = <Channel extends GitChannel>(
    channel: Channel,
    labels: readonly string[],
    answer: Answer<Channel>,
    fallback?: RequestReply<Channel>,
  ) => {
    channels.answer(channel, async (...args) => {
      try {
        // The checks stand inside the try, so a refused folder is logged and gets the fallback
        // too: a status count out of scope gives 0.
        allowedPaths.assertSafePath(args[0]);
        assertProjectFolder(args[0]);
        // Without the await a rejected promise would leave the try before the catch could see it.
        return await answer(...args);
      } catch (err) {
        // Labels pair with arguments by position, so git:file-at-commit logs dir, oid and
        // filepath. Unlabelled arguments, such as a version's message, are not among the named
        // fields.
        const named = Object.fromEntries(labels.map((label, at) => [label, args[at]]));
        log.warn({ ...named, err }, `${channel} failed`);
        // Only undefined means that there is no fallback; null, false, 0 and an empty list are
        // replies.
        if (fallback === undefined) throw err;
        return fallback;
      }
    });
  };

  // Methods are handed over without their object here, so they must work without `this`.
  register("git:is-repo", ["dir"], versions.isGitRepo, false);
  register("git:init", ["dir"], versions.initRepo);
  register("git:log", ["dir"], (dir, depth) => versions.listCommits(dir, depth ?? DEFAULT_DEPTH), []);
  register("git:commit-diff", ["dir", "oid"], versions.getCommitDiff, []);
  register("git:file-at-commit", ["dir", "oid", "filepath"], versions.getFileAtCommit, null);
  register("git:create-node", ["dir"], (dir, message, tag) => versions.createNode(dir, message, tag));
  register("git:list-branches", ["dir"], versions.listBranches, []);
  register("git:current-branch", ["dir"], versions.currentBranch, "HEAD");
  register("git:create-branch", ["dir", "name", "oid"], versions.createBranch);

  /** Pages that still hold the former document would write it back with their next edit. */
  const replacingDocument = async <Result>(projectPath: string, work: () => Promise<Result>): Promise<Result> => {
    // The lock is held for the work alone. If the work fails, none of the notices below go out.
    const { result, chapterIds } = await chaptersReplacedBy(projectPath, () => withProjectLock(projectPath, work));
    projectDocuments.notePlanChosen(projectPath);
    toolEvents.notifyUI({ type: "outline:changed", projectPath });
    void tellLedgers(projectPath, chapterIds);
    return result;
  };
  /** The author does not wait for it. */
  const tellLedgers = async (projectPath: string, chapterIds: readonly string[]) => {
    for (const id of chapterIds) {
      await needs.degradeMentionLedgerForChapterFile?.(projectPath, id);
      // Another branch can bring thousands.
      await nextTurn();
    }
    // Comes last, once each replaced chapter has been reported.
    await needs.noteGoneChapters?.(projectPath);
  };
  register("git:checkout-branch", ["dir", "name"], (dir, name) =>
    replacingDocument(dir, () => versions.checkoutBranch(dir, name)),
  );
  register("git:restore-version", ["dir", "oid"], (dir, oid, message) =>
    replacingDocument(dir, () => versions.restoreVersion(dir, oid, message)),
  );
  register("git:status-count", ["dir"], versions.statusCount, 0);
}

/*
 * Registers the channels through which pages run, resume and read back chapters, and deal with
 * texts that wait for the author's decision. The longer tasks are built by their own factories
 * from one shared set of needs, while the handlers for waiting texts are written here. These check
 * the project path before they touch anything, and parse what the page sends before acting on it.
 */
import {
  bringBackWaitingChapters,
  findWaitingChapter,
  listWaitingChapters,
  offerBrokenOffText,
  refuseWaitingChapter,
  settleWaitingChapter,
} from "@tessary/desktop-agent";
import { reviewedDraftSchema, type WaitingChapter } from "@tessary/shared-contracts";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import { createDerivationStatus, type DerivationStatusNeeds } from "./derivation-status";
import { createReExtractChapter, type ReExtractNeeds } from "./re-extract-chapter";
import { createResumeChapter, type ResumeChapterNeeds } from "./resume-chapter";
import { createCompileRevisionIntent } from "./revision-intent";
import { createRunChapter } from "./run-chapter";

/**
 * The caller leaves out `channels`, since registration adds its own before the factories get their
 * needs.
 */
export type TessaryChainChannelsNeeds = Omit<ResumeChapterNeeds, "channels"> &
  ReExtractNeeds &
  DerivationStatusNeeds & {
    /** Takes what was read of the episode's text out of the story's ledgers. */
    forgetChapter(projectId: string, episodeId: string): void;
  };

/** Writing, resuming and reading back chapters. */
export function registerTessaryChainIpc(channels: DesktopChannels, services: TessaryChainChannelsNeeds): void {
  const needs = { ...services, channels };
  channels.answer("tessary:run-chapter-chain", createRunChapter(needs));
  channels.answer("tessary:resume-chapter-chain", createResumeChapter(needs));
  channels.answer("tessary:compile-revision-intent", createCompileRevisionIntent(needs));
  channels.answer("tessary:re-extract-chapter", createReExtractChapter(needs));
  channels.answer("tessary:chapter-derivation-status", createDerivationStatus(needs));

  const { allowedPaths, agentHost } = services;
  channels.answer("tessary:waiting-chapters", (projectPath) => {
    allowedPaths.assertSafePath(projectPath);
    // Both calls come before the listing, so that what they bring back or offer can already be in
    // the answer.
    bringBackWaitingChapters(projectPath);
    offerBrokenOffText(projectPath);
    return listWaitingChapters(projectPath);
  });
  channels.answer("tessary:broken-off-run", (projectPath) => {
    allowedPaths.assertSafePath(projectPath);
    const runtime = agentHost.getAgentRuntime();
    // The callback accepts only a session that the runtime can find for this project. Without a
    // run to take up, the page gets null.
    return runtime.takeUpLastRun(projectPath, (id) => runtime.getSession(id, projectPath) !== undefined) ?? null;
  });
  channels.answer("tessary:keep-reviewed-draft", (projectPath, draft) => {
    allowedPaths.assertSafePath(projectPath);
    agentHost.getAgentRuntime().correctWaitingText(projectPath, reviewedDraftSchema.parse(draft));
  });
  channels.answer("tessary:reject-waiting-chapters", (projectPath, chapters) => {
    allowedPaths.assertSafePath(projectPath);
    // The whole list is parsed before the first text is refused, so one malformed entry stops the
    // request with nothing changed.
    const refused = z.array(toldSchema).parse(chapters);
    // Refuses the texts one after another. A text without a corrected draft adds nothing, so the
    // answer can be shorter than the request.
    return refused.flatMap((told) => rejectText(services, projectPath, told) ?? []);
  });
}

const toldSchema = z.object({ chapterId: z.string().min(1), episodeId: z.string().min(1).optional() });

/** The archive's file of a text that the author had corrected. */
function rejectText(
  { projectRepository, forgetChapter }: TessaryChainChannelsNeeds,
  projectPath: string,
  told: z.output<typeof toldSchema>,
): string | undefined {
  // The entry is looked up first, because the steps below need its data and the last one settles
  // it.
  const waiting: WaitingChapter | undefined = findWaitingChapter(projectPath, told);
  const kept = waiting && refuseWaitingChapter(projectPath, waiting);
  const projectId = registeredProjectId(projectRepository, projectPath);
  // What stands in the manuscript is another text, or none.
  if (waiting?.isReadBack && waiting.data.episodeId !== undefined && projectId !== undefined) {
    // Needs all three: a text that was read back, its episode id and a registered project.
    // Otherwise the ledgers stay as they are.
    forgetChapter(projectId, waiting.data.episodeId);
  }
  // Runs even if no waiting text was found, so the told chapter is settled in either case.
  settleWaitingChapter(projectPath, told);
  return kept?.correctedDraft;
}

import { listWaitingChapters, settleWaitingChapters } from "@tessary/desktop-agent";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { type ChapterLanding, createAcceptedTexts } from "./accept-chapter";
import { createDerivationStatus, type DerivationStatusNeeds } from "./derivation-status";
import { createReExtractChapter, type ReExtractNeeds } from "./re-extract-chapter";
import { createResumeChapter, type ResumeChapterNeeds } from "./resume-chapter";
import { createDraftKeeping } from "./reviewed-drafts";
import { createCompileRevisionIntent } from "./revision-intent";
import { createRunChapter } from "./run-chapter";

export type TessaryChainChannelsNeeds = Omit<ResumeChapterNeeds, "acceptedTexts" | "channels"> &
  ReExtractNeeds &
  DerivationStatusNeeds & { landChapter: ChapterLanding };

/** Writing, resuming and reading back chapters. */
export function registerTessaryChainIpc(channels: DesktopChannels, services: TessaryChainChannelsNeeds): void {
  const needs = { ...services, channels, acceptedTexts: createAcceptedTexts(services.landChapter) };
  channels.answer("tessary:run-chapter-chain", createRunChapter(needs));
  channels.answer("tessary:resume-chapter-chain", createResumeChapter(needs));
  channels.answer("tessary:compile-revision-intent", createCompileRevisionIntent(needs));
  channels.answer("tessary:re-extract-chapter", createReExtractChapter(needs));
  channels.answer("tessary:chapter-derivation-status", createDerivationStatus(needs));

  const { allowedPaths } = services;
  const keepReviewedDraft = createDraftKeeping(services);
  channels.answer("tessary:waiting-chapters", (projectPath) => {
    allowedPaths.assertSafePath(projectPath);
    return listWaitingChapters(projectPath);
  });
  channels.answer("tessary:keep-reviewed-draft", (projectPath, draft) => {
    allowedPaths.assertSafePath(projectPath);
    keepReviewedDraft(projectPath, draft);
  });
  channels.answer("tessary:reject-waiting-chapters", (projectPath, chapterIds) => {
    allowedPaths.assertSafePath(projectPath);
    settleWaitingChapters(projectPath, z.array(z.string().min(1)).parse(chapterIds));
  });
}

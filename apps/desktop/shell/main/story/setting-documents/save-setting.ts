/*
 * Writes accepted edits into a setting document and brings the story index up to date. The path
 * runs from an id to a file, through a check of where that file lies, to the text on disk, to
 * which the actions are applied in memory. Up to then a failure leaves the file as it was and
 * comes back as a reason. After that the old text is kept in local history, the new one replaces
 * it, and indexing follows; trouble with the index does not undo the save.
 */
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { setTimeout } from "node:timers/promises";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import {
  type AcceptedSettingMd,
  applySettingMdActions,
  characterBoundary,
  type SettingMdAction,
  type SettingMdApplyResult,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { readOptionalText } from "../../ground/optional-text";
import { isSafePath } from "../../ground/path-safety/containment";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { snapshotToLocalHistory } from "../../workspace/local-history/local-history";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { StoryIndex } from "../story-index/story-index";
import { findSettingFile, type SettingSlugNeeds } from "./setting-slug";

/** The project's lock is held meanwhile: behind a silent provider the author's own changes would wait. */
const LONGEST_INDEXING_MS = 10_000;

export interface SettingSaveNeeds extends SettingSlugNeeds {
  storyIndex: SettingSlugNeeds["storyIndex"] & Pick<StoryIndex, "reindexSettingMd">;
  projectRepository: Pick<ProjectRepository, "getProject">;
}

const SHOWN_ID_CHARS = 40;

/**
 * For messages: an id that is refused may be of any length. The cut does not split a character.
 */
export const shownId = (settingId: string): string => settingId.slice(0, characterBoundary(settingId, SHOWN_ID_CHARS));

/** Applies all the actions to a setting document as it lies on disk now, or none. The caller holds the project's lock. */
export async function applyAndPersistSettingMd(
  needs: SettingSaveNeeds,
  projectDir: string,
  settingId: string,
  actions: readonly SettingMdAction[],
): Promise<AcceptedSettingMd> {
  const filePath = await findSettingFile(needs, projectDir, settingId);
  if (!filePath) return { ok: false, reason: `settingId "${shownId(settingId)}" is not a safe slug (rejected)` };
  // Checked before the file is read, so a path that leads out of the folder is neither read nor
  // written.
  if (!isSettingFile(projectDir, filePath)) return { ok: false, reason: `目标路径越出了设定文档目录（${filePath}）` };
  const current = readSettingMdFile(needs.log, filePath);
  if (!current.ok)
    return { ok: false, reason: `无法读取当前文档（${current.reason}）——请检查文件权限，或确认它是常规文件` };
  // The actions work on the text just read, not on the one the proposal was made from. An action
  // that no longer fits fails the whole list, and nothing has been written yet.
  const applied = applySettingMdActions(current.content, actions, { settingId });
  if (!applied.ok) {
    const reason = `${describeApplyFailure(applied)}——文档可能与提议时已发生变化；请重新读取后再重新提议`;
    return { ok: false, reason };
  }

  // With recursive, mkdirSync makes missing parents as well, so the project folder is asserted
  // before anything is created under it.
  assertProjectFolder(projectDir);
  mkdirSync(dirname(filePath), { recursive: true });
  // Has to precede the write, which replaces the text that the history is meant to keep.
  snapshotToLocalHistory(projectDir, filePath);
  atomicWriteFileSync(filePath, applied.content);
  // Whichever settles first counts: after 10 seconds the timer gives false and the save is
  // reported with indexed: false. The indexing isn't cancelled and may still finish. ref: false
  // keeps the timer from holding the process open.
  const indexed = await Promise.race([
    reindex(needs, projectDir, filePath),
    setTimeout(LONGEST_INDEXING_MS, false, { ref: false }),
  ]);
  return { ok: true, settingId, filePath, appliedCount: applied.appliedCount, indexed };
}

/** Wherever links lead: the folder itself may be one in a project that somebody else has made. */
export function isSettingFile(projectDir: string, filePath: string): boolean {
  return isSafePath(projectDir, filePath) && isSafePath(dirname(filePath), filePath);
}

export const readSettingMdFile = (log: Logger, filePath: string) =>
  readOptionalText(log, filePath, "[setting_md] settings doc read failed");

export function describeApplyFailure({
  reason,
  failedIndex,
  action,
}: Extract<SettingMdApplyResult, { ok: false }>): string {
  // failedIndex counts from zero and the message from one: index 0 reads 第 1 项.
  return `${reason}（第 ${failedIndex + 1} 项操作，op=${action.op}）`;
}

async function reindex(
  { storyIndex, projectRepository, log }: SettingSaveNeeds,
  projectDir: string,
  filePath: string,
): Promise<boolean> {
  // Errors end here as false, so the race in the caller cannot reject once the file has been
  // saved.
  try {
    const isWritten = await storyIndex.reindexSettingMd(projectDir, filePath);
    // What changed need not concern the index, which then holds the document already.
    return isWritten || registeredProjectId(projectRepository, projectDir) !== undefined;
  } catch (err) {
    log.warn({ err, filePath }, "[setting_md] direct reindex failed — file saved, watcher will recover the index");
    return false;
  }
}

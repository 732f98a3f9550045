import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { firstFreeSlug, isDeviceName, SLUG_MAX_LEN, withoutOuterDashes } from "../../ground/document-slug";
import type { Logger } from "../../ground/logging/process-logger";
import type { StoryIndex } from "../story-index/story-index";

const SLUG = /^[\w\u4E00-\u9FFF][\w\u4E00-\u9FFF-]*$/;

function settingFile(projectDir: string, settingId: string): string {
  return resolve(projectDir, "settings", `${settingId}.md`);
}

/** Whether an id that came from outside may name a setting document. */
export function isSafeSettingSlug(slug: string): boolean {
  return slug.length <= SLUG_MAX_LEN && SLUG.test(slug) && !isDeviceName(slug);
}

export interface SettingSlugNeeds {
  storyIndex: Pick<StoryIndex, "listSettingMdFiles">;
  log: Logger;
}

/** The files of the project's setting documents, by id. */
async function knownFiles({ storyIndex, log }: SettingSlugNeeds, projectDir: string): Promise<Map<string, string>> {
  try {
    const documents = await storyIndex.listSettingMdFiles(projectDir);
    return new Map(documents.map(({ settingId, filePath }) => [settingId, filePath]));
  } catch (err) {
    log.warn({ err, projectDir }, "[setting_md] settings scan failed — falling back to file-existence conflict check");
    return new Map();
  }
}

/**
 * Where the document lies, or will lie: the author may have moved its file into a folder, or given it another name.
 * Nothing for an id that no document has and no new one may get.
 */
export async function findSettingFile(
  needs: SettingSlugNeeds,
  projectDir: string,
  settingId: string,
): Promise<string | undefined> {
  const known = (await knownFiles(needs, projectDir)).get(settingId);
  return known ?? (isSafeSettingSlug(settingId) ? settingFile(projectDir, settingId) : undefined);
}

/** The id itself when no document of the project has it, else with the first free number behind it. */
export async function pickConflictFreeSettingSlug(
  needs: SettingSlugNeeds,
  projectDir: string,
  baseSlug: string,
): Promise<string> {
  const taken = await knownFiles(needs, projectDir);
  return firstFreeSlug(
    baseSlug,
    (slug) => !taken.has(slug) && !existsSync(settingFile(projectDir, slug)),
    // An id longer than others would be refused later.
    (number) => `${withoutOuterDashes(baseSlug.slice(0, SLUG_MAX_LEN - `-${number}`.length))}-${number}`,
  );
}

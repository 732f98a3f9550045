import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { firstFreeSlug, isDeviceName, SLUG_MAX_LEN, withoutOuterDashes } from "../../ground/document-slug";
import type { Logger } from "../../ground/logging/process-logger";
import type { StoryIndex } from "../story-index/story-index";

const SLUG = /^[\w\u4E00-\u9FFF][\w\u4E00-\u9FFF-]*$/;

export function settingFile(projectDir: string, settingId: string): string {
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

/** The id itself when no document of the project has it, else with the first free number behind it. */
export async function pickConflictFreeSettingSlug(
  { storyIndex, log }: SettingSlugNeeds,
  projectDir: string,
  baseSlug: string,
): Promise<string> {
  let taken = new Set<string>();
  try {
    taken = new Set((await storyIndex.listSettingMdFiles(projectDir)).map(({ settingId }) => settingId));
  } catch (err) {
    log.warn({ err, projectDir }, "[setting_md] settings scan failed — falling back to file-existence conflict check");
  }
  return firstFreeSlug(
    baseSlug,
    (slug) => !taken.has(slug) && !existsSync(settingFile(projectDir, slug)),
    // An id longer than others would be refused later.
    (number) => `${withoutOuterDashes(baseSlug.slice(0, SLUG_MAX_LEN - `-${number}`.length))}-${number}`,
  );
}

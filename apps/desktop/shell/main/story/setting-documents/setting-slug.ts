import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { WINDOWS_RESERVED_NAMES } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { StoryIndex } from "../story-index/story-index";

// A setting document's id is the name of its file: Latin letters, digits, Chinese characters, "_" and "-".

const SETTING_SLUG_MAX_LEN = 80;
/** The last number that is tried behind a title that other documents have too. */
const MAX_CONFLICT_ATTEMPTS = 100;
const SLUG = /^[\w\u4E00-\u9FFF][\w\u4E00-\u9FFF-]*$/;

export function settingFile(projectDir: string, settingId: string): string {
  return resolve(projectDir, "settings", `${settingId}.md`);
}

/** Whether an id that came from outside may name a setting document. */
export function isSafeSettingSlug(slug: string): boolean {
  return slug.length <= SETTING_SLUG_MAX_LEN && SLUG.test(slug) && !isDeviceName(slug);
}

/** An id made from a title or a file name. */
export function slugifySettingDoc(title: string): string {
  const dashed = title.replace(/\.md$/i, "").replace(/[^\w\u4E00-\u9FFF]+/g, "-");
  const slug = withoutOuterDashes(withoutOuterDashes(dashed).slice(0, SETTING_SLUG_MAX_LEN)) || "untitled";
  return isDeviceName(slug) ? `${slug}-doc` : slug;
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
  const isFree = (slug: string) => !taken.has(slug) && !existsSync(settingFile(projectDir, slug));
  const numbered = (number: number) => {
    const suffix = `-${number}`;
    return withoutOuterDashes(baseSlug.slice(0, SETTING_SLUG_MAX_LEN - suffix.length)) + suffix;
  };

  if (isFree(baseSlug)) return baseSlug;
  for (let number = 2; number <= MAX_CONFLICT_ATTEMPTS; number++) if (isFree(numbered(number))) return numbered(number);
  return numbered(Date.now());
}

/** Windows takes these for a printer or the like, whatever the extension. */
const isDeviceName = (slug: string) => WINDOWS_RESERVED_NAMES.has(slug.toLowerCase());

const withoutOuterDashes = (text: string) => text.replace(/^-+|-+$/g, "");

import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { isSafePath } from "../../ground/path-safety/containment";
import { LONG_FILE_BYTES, readSharedFile } from "../../ground/text-thread/shared-text";

/** The chapter's text with plain line ends, or nothing when the project has no such file. */
export function readChapterSource(projectDir: string, chapterId: string): string | undefined {
  const file = join(projectDir, "chapters", `${chapterId}.md`);
  if (!isSafePath(projectDir, file)) return undefined;
  try {
    return decodeFileToUtf8(readRegularFileSync(file));
  } catch {
    return undefined;
  }
}

/** The chapter's file as it stands, a long one for a text thread. Nothing when the project has no such file. */
export async function readChapterFile(projectDir: string, chapterId: string): Promise<Buffer | undefined> {
  const file = join(projectDir, "chapters", `${chapterId}.md`);
  if (!isSafePath(projectDir, file)) return undefined;
  try {
    return statSync(file).size > LONG_FILE_BYTES ? await readSharedFile(file) : readRegularFileSync(file);
  } catch {
    return undefined;
  }
}

/** The ids of the chapters on disk, in a fixed order. */
export function listChapterIds(projectDir: string): string[] {
  let names: string[];
  try {
    names = readdirSync(join(projectDir, "chapters"));
  } catch {
    return [];
  }
  return names
    .filter((name) => /.\.md$/is.test(name))
    .map((name) => name.slice(0, -".md".length))
    .sort();
}

import { readdirSync } from "node:fs";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { isSafePath } from "../../ground/path-safety/containment";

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

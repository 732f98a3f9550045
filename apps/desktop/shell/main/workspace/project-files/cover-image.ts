import { readdirSync, rmSync } from "node:fs";
import { extname, join } from "node:path";
import { atomicWriteFileSync, isSamePath, readRegularFileSync } from "@tessary/desktop-agent";
import { assertWithinProject } from "../../ground/path-safety/containment";

/** The kinds that the cover picker offers. A "cover.md" or "cover.psd" is the author's own file. */
const COVER_FILE = /^cover\.(png|jpe?g|webp|gif|bmp)$/i;

/** Makes a picture the project's one cover, and answers where it lies now. */
export function copyCoverImage(source: string, projectDir: string): string {
  const name = `cover${extname(source)}`;
  if (!COVER_FILE.test(name)) throw new Error(`Not a picture for a cover: ${source}`);
  const cover = join(projectDir, name);
  assertWithinProject(projectDir, cover);
  atomicWriteFileSync(cover, readRegularFileSync(source));
  for (const name of readdirSync(projectDir)) {
    const path = join(projectDir, name);
    if (COVER_FILE.test(name) && !isSamePath(path, cover) && !isSamePath(path, source)) rmSync(path, { force: true });
  }
  return cover;
}

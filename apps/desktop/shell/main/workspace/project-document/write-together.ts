import { mkdirSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { atomicWriteFileSync, type FileContent } from "@tessary/desktop-agent";
import { realResolve } from "../../ground/path-safety/containment";
import { type FileMoves, fingerprint } from "../local-history/move-into-place";

/** A text on its way into a file of the project, named relative to the project folder. */
export interface FileText {
  path: string;
  text: FileContent;
}

/**
 * Writes several files that are only right together, such as a chapter and the document that tells about it. A write that
 * is refused, such as on a full disk or by `beforeReplacing`, leaves all files as they were.
 */
export function writeTogether(
  fileMoves: FileMoves,
  projectDir: string,
  files: readonly FileText[],
  beforeReplacing?: () => void,
): void {
  const [only, second] = files;
  if (only && !second) {
    const file = join(projectDir, only.path);
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, only.text, "utf8", beforeReplacing);
    return;
  }
  const workshop = fileMoves.openWorkshop(projectDir, "unfinished-save");
  try {
    const moves = files.map(({ path, text }, at) => {
      const fresh = `prepared-${at}`;
      atomicWriteFileSync(join(workshop.path, fresh), text);
      return { path: withoutLinks(projectDir, path), fresh, former: fingerprint(join(projectDir, path)) };
    });
    beforeReplacing?.();
    fileMoves.moveIntoPlace(workshop, moves);
  } finally {
    fileMoves.closeWorkshop(workshop);
  }
}

/** The author may keep the chapters in another folder of the project, behind a link. */
function withoutLinks(projectDir: string, path: string): string {
  const file = join(projectDir, path);
  return relative(realResolve(projectDir), join(realResolve(dirname(file)), basename(file)));
}

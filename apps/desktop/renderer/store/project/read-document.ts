import type { BrimelDesktop, ProjectDocument } from "@tessary/shared-contracts";
import { knownVersionOf } from "./known-version";
import { normalizePath } from "./project-paths";

export const DOCUMENT_FILE = "project.yaml";

/** Pauses before the document is asked for again, and the pause between all further tries. Milliseconds. */
const FIRST_PAUSES_MS = [250, 500, 1000, 2000];
const LATER_PAUSE_MS = 5000;

/**
 * The document of the open project, or null when its folder has none. One that another program holds, or a network drive
 * hides for a moment, also comes as none: then it is asked for again until it is there, since whoever takes it for
 * absent writes empty fields over the author's work. `undefined`: the project was left meanwhile.
 */
export async function readDocument(
  desktop: BrimelDesktop,
  projectPath: string,
  { isStillOpen, onAsk, onUnreadable }: { isStillOpen(): boolean; onAsk(): void; onUnreadable(): void },
): Promise<ProjectDocument | null | undefined> {
  const knownVersion = knownVersionOf(desktop);
  for (let attempt = 0; isStillOpen(); attempt++) {
    onAsk();
    const document = await knownVersion.loadDocument(projectPath).catch(() => null);
    if (!isStillOpen()) return undefined;
    if (document) return document;
    if (await isWithoutDocument(desktop, projectPath)) {
      knownVersion.rememberAbsent(projectPath);
      return null;
    }
    if (attempt === FIRST_PAUSES_MS.length) onUnreadable();
    await pause(FIRST_PAUSES_MS[attempt] ?? LATER_PAUSE_MS);
  }
  return undefined;
}

/** A folder that is not there either is out of reach, which says nothing about its document. */
async function isWithoutDocument(desktop: BrimelDesktop, projectPath: string): Promise<boolean> {
  try {
    const hasDocument = await desktop.pathExists(`${normalizePath(projectPath)}/${DOCUMENT_FILE}`);
    return !hasDocument && (await desktop.pathExists(projectPath));
  } catch {
    // Refused for good: no document will come from there.
    return true;
  }
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

import { withRenamedChapters } from "@tessary/shared-contracts";
import { nextVersion } from "../project-document/new-document";
import { withProjectLock } from "../project-document/project-lock";
import type { ChapterDocuments } from "./chapter-records";
import { findNewIds } from "./find-renamed-chapters";
import { readChapters } from "./read-chapters";
import type { KnownTexts } from "./text-facts";

/**
 * Chapters whose files another program has renamed keep all that is noted of them. Without it, such a chapter would lose
 * its plan, and could even get that of another one by the number in its new name. Answers whether there were any.
 */
export async function followRenamedChapters(
  documents: ChapterDocuments,
  texts: KnownTexts,
  projectDir: string,
): Promise<boolean> {
  const onDisk = await readChapters(texts, projectDir);
  await documents.readAhead(projectDir);
  return withProjectLock(projectDir, () => {
    const document = documents.loadProject(projectDir);
    const renamed = document && withRenamedChapters(document, findNewIds(projectDir, document, onDisk));
    if (renamed) documents.saveProject(projectDir, nextVersion(renamed));
    return renamed !== undefined;
  });
}

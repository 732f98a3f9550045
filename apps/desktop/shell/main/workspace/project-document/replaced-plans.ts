import { existsSync, readFileSync, type Stats, statSync } from "node:fs";
import { dirname } from "node:path";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import { holdsText, moveIntoHistory } from "../local-history/local-history";
import { seal } from "./checked-document";
import type { LastPlans } from "./last-plans";
import { isSound, readDocument, readDocumentFile } from "./read-document";
import type { StoredMetaReader } from "./stored-meta";

export type ReplacedPlans = ReturnType<typeof createReplacedPlans>;

/** Plans that were saved here last and in whose place something else was put while the program did not run. */
export function createReplacedPlans(lastPlans: LastPlans, readStoredMeta: StoredMetaReader) {
  /** By file, the text of a plan in whose place lies one that does not build on it. */
  const toOffer = new Map<string, Buffer>();

  /** Another project than the present one may have lain there. What is damaged can have lost its id, which is then a new one. */
  const find = (file: string, present?: ProjectDocument) => {
    const replaced = lastPlans.findReplaced(file);
    if (replaced === undefined) return undefined;
    const meta = readStoredMeta(replaced, statSync(replaced));
    const isOther = present && meta && present.meta.id !== meta.id && present.meta.name !== meta.name;
    return isOther ? undefined : { replaced, version: meta?.version ?? 0 };
  };

  const keep = (file: string, present?: ProjectDocument): void => {
    const { replaced, version = 0 } = find(file, present) ?? {};
    if (!replaced) return;
    // Each change raises the version. Where there is no plan any more, the author begins an empty one.
    const lacksChanges = present ? present.meta.version <= version : !existsSync(file);
    if (lacksChanges) toOffer.set(file, readFileSync(replaced));
    moveIntoHistory(dirname(file), file, replaced);
  };

  return {
    keep,

    /** The author has put another plan there. What was saved last may lie in their home alone. */
    giveWay(file: string): void {
      const replaced = lastPlans.findReplaced(file);
      const folder = dirname(file);
      if (replaced && !holdsText(folder, file, readFileSync(replaced))) moveIntoHistory(folder, file, replaced);
    },

    /** For a damaged file. One that has lost little is not worth the seconds that a long plan takes. */
    read(file: string, { size }: Stats, rest: ProjectDocument | undefined): ProjectDocument | undefined {
      const { replaced } = find(file, rest) ?? {};
      if (replaced === undefined || (rest && size > statSync(replaced).size * 0.8)) return undefined;
      const reading = readDocumentFile(replaced);
      return isSound(reading) ? seal(reading.document) : undefined;
    },

    /** What the window offers to the author. Only once. */
    take(file: string): ProjectDocument | null {
      // Gone, and not only for as long as its disk is away: that leaves an empty folder.
      if (!existsSync(file) && listableEntries(dirname(file)).length > 0) keep(file);
      const reading = readDocument(toOffer.get(file)?.toString() ?? "");
      toOffer.delete(file);
      return isSound(reading) ? reading.document : null;
    },
  };
}

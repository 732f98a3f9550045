/*
 * Puts together a working store of project documents for tests, with real parts that keep their
 * files under a given home folder. A caller can swap any part for its own.
 */
import { join } from "node:path";
import { createTextThreads } from "../../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createArrivingFiles } from "../../apps/desktop/shell/main/workspace/folder-watching/arriving-files";
import { createFileMoves } from "../../apps/desktop/shell/main/workspace/local-history/move-into-place";
import type { DocumentStoreNeeds } from "../../apps/desktop/shell/main/workspace/project-document/document-store";
import { createLastPlans } from "../../apps/desktop/shell/main/workspace/project-document/last-plans";
import { createPlanForNextStart } from "../../apps/desktop/shell/main/workspace/project-document/plan-for-next-start";
import { createProjectDocuments } from "../../apps/desktop/shell/main/workspace/project-document/project-documents";
import { createQuarantine } from "../../apps/desktop/shell/main/workspace/project-document/quarantine";
import { createRecordedLog } from "./recorded-log";

/** The documents of projects on disk, as the application works with them. What it keeps about them goes into `home`. */
export function openProjectDocuments(home: string, needs: Partial<DocumentStoreNeeds> = {}) {
  // Taken out before the parts are built, so a logger passed in also reaches the file moves and
  // the last plans, not only the store.
  const { log = createRecordedLog().log } = needs;
  // The caller's parts are spread last and win over the defaults. The defaults are built all the
  // same, even those that are then replaced. The notice of a quarantined project goes nowhere
  // unless a test brings its own tool events.
  return createProjectDocuments({
    quarantine: createQuarantine(home),
    // What a test writes is there as a whole.
    arrivingFiles: createArrivingFiles(0),
    fileMoves: createFileMoves(home, log),
    toolEvents: { notifyProjectQuarantined: () => undefined },
    lastPlans: createLastPlans(home, log),
    planForNextStart: createPlanForNextStart(join(home, "plan-for-next-start"), import.meta.filename),
    textThreads: createTextThreads(""),
    log,
    ...needs,
  });
}

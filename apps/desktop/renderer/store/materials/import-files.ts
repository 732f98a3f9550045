/*
 * Imports files into the open lane and keeps the state of the import for the page. A call is first
 * checked for a lane, for files and for an import already running, and is refused with a
 * translated message if one check fails. The paths then go to the desktop in batches, one after
 * another, and the replies are joined into one. The store is touched afterwards only if the same
 * project is still open.
 */
import type { MaterialImportReply, MaterialImportResult, MaterialLane, Refused } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { baseName, normalizePath } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { materialRequests } from "./material-requests";
import { openLane } from "./open-lane";

export interface MaterialImport {
  materialsImporting: boolean;
  materialsImportProgress: { done: number; total: number } | null;
  /** What became of the last import that was not refused. */
  materialsImportFeedback: MaterialImportResult | null;

  /** Imports into the lane that is shown. The refusal's message is a text for the author. */
  importMaterialFiles(absolutePaths: string[]): Promise<MaterialImportReply>;
}

export const createMaterialImport: CreateSlice<MaterialImport> = (set, get, desktop) => {
  const { importMaterials } = materialRequests(desktop);
  registerProjectReset(() => set({ ...noImport, materialsImportFeedback: null }));

  const refused = (key: string): MaterialImportReply => ({
    ok: false,
    error: "invalid-input",
    message: translate(get().resolvedLocale, key),
  });

  // 600 files go as 250, 250 and 100. If the first batch is refused, nothing follows and the
  // refusal is the reply. A later refusal only marks its own files as failed, and the remaining
  // batches still go, since earlier files are already imported.
  async function importInTurns(lane: MaterialLane, paths: readonly string[]): Promise<MaterialImportReply> {
    let reply = await importMaterials({ ...lane, absolutePaths: paths.slice(0, IMPORT_BATCH) });
    for (let from = IMPORT_BATCH; reply.ok && from < paths.length; from += IMPORT_BATCH) {
      const absolutePaths = paths.slice(from, from + IMPORT_BATCH);
      const next = await importMaterials({ ...lane, absolutePaths });
      reply = joined(reply, next.ok ? next : refusedFiles(absolutePaths, next));
    }
    return reply;
  }

  return {
    ...noImport,
    materialsImportFeedback: null,

    async importMaterialFiles(absolutePaths) {
      const lane = openLane(get());
      if (!lane) return refused("materials.import.noProject");
      if (absolutePaths.length === 0) return refused("materials.import.noFiles");
      // Nothing is awaited between this check and the mark below, so two quick calls cannot both
      // get through.
      if (get().materialsImporting) return refused("materials.import.underWay");

      // Made before the first wait, so that it stands for the project the import began in.
      const isStillOpen = stillOpen(get);
      set({ materialsImporting: true, materialsImportProgress: { done: 0, total: absolutePaths.length } });
      try {
        const reply = await importInTurns(lane, absolutePaths);
        if (isStillOpen()) {
          if (reply.ok) set({ materialsImportFeedback: reply });
          void get().loadMaterialsList(true);
        }
        // The caller gets the reply even when the project has changed meanwhile.
        return reply;
      } finally {
        // Another project may have an import of its own under way.
        if (isStillOpen()) set(noImport);
      }
    },
  };
};

/** The main process takes no more at once. */
const IMPORT_BATCH = 250;

/**
 * A refusal names no single file, so each path of the batch gets the same reason: the message, or
 * the error code when that is empty.
 */
const refusedFiles = (paths: readonly string[], { error, message }: Refused<string>): MaterialImportResult => ({
  ok: true,
  imported: [],
  rejected: [],
  failed: paths.map((path) => ({
    name: baseName(normalizePath(path)),
    relPath: "",
    reason: message || error,
    isTriedAgain: false,
  })),
});

const joined = (one: MaterialImportResult, next: MaterialImportResult): MaterialImportResult => ({
  ok: true,
  imported: [...one.imported, ...next.imported],
  rejected: [...one.rejected, ...next.rejected],
  failed: [...one.failed, ...next.failed],
});

/**
 * The feedback is left out on purpose: this is set again when an import ends, and the result has
 * to outlast it.
 */
const noImport = { materialsImporting: false, materialsImportProgress: null };

/*
 * Compares the register of materials with the files in a lane's folder and repairs the
 * differences. It first sets aside materials whose source has gone, then walks the folder and
 * either registers each source or skips it as known. Skipped sources are still queued for indexing
 * unless their registration had failed. Each source is handled in its turn and catches its own
 * errors, so one bad file does not end the run.
 */
import { type Dirent, readdirSync, statSync } from "node:fs";
import { join, posix } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { ReindexOptions } from "../../story/story-index/embedding-calls";
import { sizeOfSource } from "./ingestion/locate-source";
import { derivedRelPathFor, formatOf } from "./ingestion/source-path";
import type { Lane } from "./lane";
import type { MaterialStore } from "./material-store";
import { removeOrphanPassages } from "./passage-index";
import type { IndexLater, Registration, SourceTurn } from "./register-material";
import { sideBySide } from "./side-by-side";
import type { TellUnread } from "./tell-unread";

/**
 * The counts need not add up to the number of files: a source that was rejected or threw an error
 * is in none of them.
 */
export interface MaterialBackfill {
  registered: number;
  skipped: number;
  orphaned: number;
}

export interface BackfillNeeds {
  database: StoryDatabase;
  store: MaterialStore;
  indexLater: IndexLater;
  registration: Pick<Registration, "runRegisterMaterial" | "isSameFile">;
  inTurn: SourceTurn;
  tellUnread: TellUnread;
  log: Logger;
}

/** Brings the register in line with the lane's folder, and has all of it indexed. One at a time for each lane. */
export function createBackfill(needs: BackfillNeeds) {
  const { database, store, indexLater, registration, inTurn, tellUnread, log } = needs;

  const removeOrphans = async (lane: Lane): Promise<number> => {
    let orphaned = 0;
    for (const { materialId, relPath } of store.listSources(lane)) {
      const size = sizeOfSource(lane, relPath);
      // Only a source that is certainly missing is set aside. One that cannot be measured for
      // another reason keeps its material.
      if (typeof size === "number" || size.reason !== "missing") continue;
      try {
        await store.setMissingAside(materialId);
        orphaned += 1;
      } catch (error) {
        const err = errorMessage(error);
        log.warn({ err, materialId }, "material backfill: orphan delete failed - continuing");
      }
    }
    // Runs once after the loop, also when nothing was set aside in this run.
    await removeOrphanPassages(database, lane.projectId);
    return orphaned;
  };

  /** Whether its text is of the present source. One that was written in the same moment may be of the one before. */
  const hasCurrentText = ({ materialsRoot }: Lane, relPath: string): boolean => {
    // A missing file counts as time 0, so a source without a derived text is not current.
    const timeOf = (path: string) => statSync(join(materialsRoot, path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
    return timeOf(derivedRelPathFor(relPath)) > timeOf(relPath);
  };

  return async function runBackfillMaterials(lane: Lane, options?: ReindexOptions): Promise<MaterialBackfill> {
    const orphaned = await removeOrphans(lane);
    // Read after the orphans are set aside and not refreshed during the run. Each source is looked
    // up once, so what is registered meanwhile does not matter here.
    const known = new Map(
      store.listMaterialSummaries(lane.scope, lane.projectId).map((material) => [material.materialId, material]),
    );
    let registered = 0;
    let skipped = 0;
    const registerUnlessKnown = async (relPath: string) => {
      const materialId = store.materialIdAt(lane, relPath);
      // A source not yet on record gives neither field and goes on to the checks below.
      const { status, provenance } = known.get(materialId) ?? {};
      const isCurrent = provenance?.sourceHash !== undefined && hasCurrentText(lane, relPath);
      // The checks go from cheap to costly: `isSameFile` is asked only when neither status nor
      // file times settle it. A failed material is skipped without a new attempt, so a broken file
      // is not parsed at every run.
      if (status === "failed" || isCurrent || (await registration.isSameFile(lane, relPath, materialId))) {
        if (status !== "failed") indexLater(materialId, options);
        skipped += 1;
        return;
      }
      const result = await registration.runRegisterMaterial(lane, relPath, options);
      const { outcome } = result;
      // One that does not go on record would be named again at every opening.
      if (outcome === "rejected" && result.materialId) tellUnread(lane, relPath, result);
      if (outcome === "registered" || outcome === "reused") registered += 1;
    };
    // The sources overlap in time, but each counter is raised in one step with no await inside, so
    // no count is lost.
    await sideBySide(walkMaterialSources(lane.materialsRoot, log), async (relPath) => {
      try {
        await inTurn(lane, relPath, () => registerUnlessKnown(relPath));
      } catch (error) {
        const err = errorMessage(error);
        log.warn({ err, relPath }, "material backfill: per-item register failed - continuing lane");
      }
    });
    return { registered, skipped, orphaned };
  };
}

/** The sources in a folder, by name. Links are followed to files only. */
export function walkMaterialSources(materialsRoot: string, log: Logger, folder = ""): string[] {
  let entries: Dirent[];
  try {
    entries = readdirSync(join(materialsRoot, folder), { withFileTypes: true });
  } catch {
    // A lane without materials has no folder.
    return [];
  }
  // `statSync` follows the link and throws when its target is gone. That drops this one entry and
  // not the rest of the folder.
  const isLinkToFile = (relPath: string): boolean => {
    try {
      return statSync(join(materialsRoot, relPath)).isFile();
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ err, relPath }, "material walk: unfollowable symlink in materials - skipping");
      return false;
    }
  };
  return entries
    .filter(({ name }) => !name.startsWith("."))
    .sort((one, other) => one.name.localeCompare(other.name))
    .flatMap((entry) => {
      // Joined with forward slashes on every platform, so the same file has the same path, and
      // with it the same material id.
      const relPath = posix.join(folder, entry.name);
      // False for a link to a folder, which keeps a link that points back up from sending the walk
      // round in circles.
      if (entry.isDirectory()) return walkMaterialSources(materialsRoot, log, relPath);
      // Comes before the link is followed, so a broken link with an unknown format causes no
      // warning.
      if (!formatOf(relPath)) return [];
      return entry.isFile() || (entry.isSymbolicLink() && isLinkToFile(relPath)) ? [relPath] : [];
    });
}

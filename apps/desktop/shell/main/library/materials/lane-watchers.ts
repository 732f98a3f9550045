/*
 * Watches the source folders of the open project and of the global lane, registers what changed
 * there, and tells of the result through sendMaterialChanged. Each lane has two debounced watches,
 * one for source files and one for the derived Markdown texts. Their `concerns` callbacks gather
 * paths in sets, and their `act` callbacks empty the sets and do the work. Since the folder of
 * derived texts may not exist yet when a lane is started, followDerivedTexts is called again after
 * each round of registrations and can be called from outside.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import type { MaterialChangedEvent } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createDebouncedFolderWatcher } from "../../workspace/folder-watching/debounced-folder-watcher";
import { formatOf } from "./ingestion/source-path";
import type { Lane, LaneDescriptor } from "./lane";
import { derivedRelPathForMaterial, type Lanes } from "./lanes";
import type { MaterialReindex } from "./material-index";
import type { MaterialStore } from "./material-store";
import type { MaterialRegistrationResult } from "./register-material";
import { sideBySide } from "./side-by-side";
import type { TellUnread } from "./tell-unread";

const DERIVED_FOLDER = ".derived";

export interface LaneWatchersNeeds {
  lanes: Lanes;
  store: Pick<MaterialStore, "listMaterialSummaries">;
  registerIfChanged(lane: Lane, relPath: string): Promise<MaterialRegistrationResult | undefined>;
  reindexMaterial(materialId: string): Promise<MaterialReindex>;
  backfillMaterials(lane: LaneDescriptor): Promise<unknown>;
  sendMaterialChanged(event: MaterialChangedEvent): void;
  tellUnread: TellUnread;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

interface WatchedLane {
  name: string;
  lane(): LaneDescriptor;
  /** The path within the lane's folder, or nothing for a file that lies elsewhere. */
  toLanePath(path: string): string | undefined;
}

export type LaneWatchers = ReturnType<typeof createLaneWatchers>;

/** Keeps the register in step with what other programs do to the materials, and with edits of the derived texts. */
export function createLaneWatchers(needs: LaneWatchersNeeds) {
  const { lanes, allowedPaths, log } = needs;
  let currentProjectDir = "";
  let isApplicationEnding = false;
  const projectLaneWatcher = createLaneWatcher(needs, {
    name: "material watcher (project)",
    // A function rather than a value, so that each use sees the project that is open at that
    // moment.
    lane: () => ({ scope: "project", projectDir: currentProjectDir }),
    // The whole project folder is watched, so `materials/a.txt` becomes `a.txt`, and `notes/a.txt`
    // is passed over.
    toLanePath: (path) => (path.startsWith("materials/") ? path.slice("materials/".length) : undefined),
  });
  const globalLaneWatcher = createLaneWatcher(needs, {
    name: "material watcher (global)",
    lane: () => ({ scope: "global" }),
    toLanePath: (path) => path,
  });

  return {
    /** Throws for a folder that pages may not see. */
    startProjectMaterialWatcher(projectDir: string): void {
      // Checked before anything is changed, so a refused folder leaves the watch of the former
      // project running.
      allowedPaths.assertSafePath(projectDir);
      currentProjectDir = resolve(projectDir);
      projectLaneWatcher.start(currentProjectDir);
    },
    stopProjectMaterialWatcher(): void {
      currentProjectDir = "";
      projectLaneWatcher.stop();
    },
    /** Comes late in the start, when the author may have left again. */
    startGlobalMaterialWatcher(): void {
      if (isApplicationEnding) return;
      const folder = lanes.getGlobalMaterialsRoot();
      try {
        mkdirSync(folder, { recursive: true });
      } catch (err) {
        log.warn({ err, folder }, "material watcher (global): cannot create materials dir - skipping watch");
        return;
      }
      globalLaneWatcher.start(folder);
    },
    /** For the end of the application. */
    stopGlobalMaterialWatcher(): void {
      // Never set back, so a global start that comes after this call does nothing.
      isApplicationEnding = true;
      globalLaneWatcher.stop();
    },

    /** To be called once derived texts may have been written for the first time. */
    followDerivedTexts(): void {
      projectLaneWatcher.followDerivedTexts();
      globalLaneWatcher.followDerivedTexts();
    },
  };
}

function createLaneWatcher(needs: LaneWatchersNeeds, { name, lane, toLanePath }: WatchedLane) {
  const { lanes, store, registerIfChanged, reindexMaterial, backfillMaterials, sendMaterialChanged, tellUnread, log } =
    needs;
  // Shared by both watches of the lane. The one for derived texts overrides the name but keeps
  // these messages.
  const watched = {
    name,
    unavailable: `${name} unavailable - startup/backfill scan + manual reingest still work`,
    failed: `${name}: debounced flush failed - continuing`,
    log,
  };
  const changedSources = new Set<string>();
  const changedTexts = new Set<string>();
  let isStarted = false;
  // Set when a change is reported without a path. The next round then goes through the whole lane,
  // since no single file can be named.
  let mayHaveMissedChanges = false;

  // Copies and clears in one step without waiting, so paths reported while the copy is being
  // worked on stay in the set for the next round.
  const take = (paths: Set<string>): string[] => {
    const taken = [...paths];
    paths.clear();
    return taken;
  };

  const registerSource = async (target: Lane, relPath: string) => {
    const { scope, projectId } = target;
    // Errors are caught for each path, so one file that fails does not end the round for the
    // others.
    try {
      const result = await registerIfChanged(target, relPath);
      // Neither a file without changes nor one that ended as unregistered is worth an event. A
      // rejected one is told through tellUnread instead, and an orphaned one is sent as deleted.
      if (!result || result.outcome === "unregistered") return;
      if (result.outcome === "rejected") return tellUnread(target, relPath, result);
      const reason = result.outcome === "orphaned" ? "deleted" : "reingested";
      sendMaterialChanged({ scope, projectId, materialId: result.materialId, reason });
    } catch (err) {
      log.warn({ err, relPath }, `${name}: register failed - continuing`);
    }
  };

  const catchUp = async ({ scope, projectId }: Lane) => {
    try {
      await backfillMaterials(lane());
      sendMaterialChanged({ scope, projectId, reason: "reindexed" });
    } catch (err) {
      log.warn({ err }, `${name}: conservative backfill failed - continuing`);
    }
  };

  const sources = createDebouncedFolderWatcher({
    ...watched,
    concerns(path) {
      if (path === undefined) {
        mayHaveMissedChanges = true;
        return true;
      }
      const relPath = toLanePath(path);
      // Files outside the lane and those whose extension belongs to no material format do not
      // start a round.
      if (relPath === undefined || !formatOf(relPath)) return false;
      changedSources.add(relPath);
      return true;
    },
    async act(folder) {
      const target = lanes.resolveMaterialLane(lane());
      const relPaths = take(changedSources);
      // While the folder is away all its materials would look deleted. It is reported again when it is back.
      const wantsBackfill = mayHaveMissedChanges && existsSync(folder);
      // Reset before the first await, so that a change without a path that arrives during this
      // round asks for a backfill of its own.
      mayHaveMissedChanges = false;
      if (!target) return;
      await sideBySide(relPaths, (relPath) => registerSource(target, relPath));
      if (wantsBackfill) await catchUp(target);
      // The registrations above may have created the folder of derived texts, which could not be
      // watched until now.
      followDerivedTexts();
    },
    forget() {
      // Paths left over from one folder must not be looked up in the next one, where the same
      // relative path may mean another file.
      changedSources.clear();
      mayHaveMissedChanges = false;
    },
  });

  const reindexTexts = async (target: Lane, derivedPaths: readonly string[]) => {
    const changed = new Set(derivedPaths);
    const { scope, projectId } = target;
    for (const material of store.listMaterialSummaries(scope, projectId)) {
      const { materialId } = material;
      // A material without a derived path gives an empty string here, which matches nothing,
      // because each gathered path begins with `.derived/`.
      if (!changed.has(derivedRelPathForMaterial(material) ?? "")) continue;
      try {
        await reindexMaterial(materialId);
        sendMaterialChanged({ scope, projectId, materialId, reason: "reindexed" });
      } catch (err) {
        log.warn({ err, materialId }, `${name}: derived-triggered reindex failed - continuing`);
      }
    }
  };

  /** A watch of its own: that of the lane passes over hidden folders. */
  const derivedTexts = createDebouncedFolderWatcher({
    ...watched,
    name: `${name}, derived texts`,
    concerns(path) {
      // A change without a path is ignored here, unlike in the watch of the sources. The ending is
      // compared in lower case, but the path is kept as reported.
      if (!path?.toLowerCase().endsWith(".md")) return false;
      // This watch reports paths from its own folder on, so `a.md` becomes `.derived/a.md`, the
      // form in which the materials' derived paths are compared.
      changedTexts.add(`${DERIVED_FOLDER}/${path}`);
      return true;
    },
    async act() {
      const target = lanes.resolveMaterialLane(lane());
      const paths = take(changedTexts);
      if (target) await reindexTexts(target, paths);
    },
    forget: () => changedTexts.clear(),
  });

  const followDerivedTexts = (): void => {
    // A round that is still waiting for its registrations can get here after stop, and isStarted
    // keeps it from opening the watch again.
    const target = isStarted ? lanes.resolveMaterialLane(lane()) : undefined;
    const folder = target && join(target.materialsRoot, DERIVED_FOLDER);
    if (folder && existsSync(folder)) derivedTexts.start(folder);
  };

  const stop = (): void => {
    isStarted = false;
    sources.stop();
    derivedTexts.stop();
  };

  return {
    start(folder: string): void {
      sources.start(folder);
      isStarted = true;
      // That of the project that was open before.
      derivedTexts.stop();
      // Needs isStarted to be true already. If the new lane has no derived texts yet, nothing is
      // watched until a later call finds the folder.
      followDerivedTexts();
    },
    stop,
    followDerivedTexts,
  };
}

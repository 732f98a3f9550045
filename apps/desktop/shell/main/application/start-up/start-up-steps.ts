import { setTimeout as pause } from "node:timers/promises";
import { followWrittenFiles, setKnownProjects } from "@tessary/desktop-agent";
import { setBudgetGate, setGenerationUsageSink } from "@tessary/model-protocols";
import { LOCAL_FILE_SCHEME } from "@tessary/shared-contracts";
import { reconcileStaleProjectRuns } from "../../agents/agent/left-runs";
import { installTextAgentDegradationEventFace } from "../../agents/agent/text-agent-toast";
import { sweepStaleAgyTempSessionDirs } from "../../agents/command-line-agent/bridge/leftovers";
import { keepCopies } from "../../ground/database/kept-copy/keep-copy";
import { repairFullText } from "../../ground/database/repair-full-text";
import { installGlobalErrorHandlers } from "../../ground/logging/global-errors";
import { resolveBrimelFilePath } from "../../ground/path-safety/local-file-path";
import { keepSavedText } from "../../workspace/local-history/local-history";
import { setTurnPreparation } from "../../workspace/project-document/project-lock";
import { finishInterruptedCopies } from "../project-lifecycle/unfinished-copies";
import type { Application } from "./application";
import { initProjectRegistryOrExit } from "./project-registry-opening";
import { registrationSteps } from "./registration-steps";
import { runSteps, type Step } from "./run-steps";

const FULL_TEXT_CHECK_MS = 10_000;
const DATABASE_COPY_MS = 15_000;
/** After the window was told to load its page, until the browser has the page's first file. */
const PAGE_BEGUN_MS = 20;

/** One after another, while the author already works. */
const indexingSteps: readonly Step<Application>[] = [
  {
    name: "craft documents",
    run: ({ craft }) => craft.documents.scanAndReindexCraftKb(),
    warning: "craft KB startup scan failed - continuing",
  },
  {
    name: "vectors of the story index",
    run: ({ storyIndex }) => storyIndex.reconcileEmbeddingIndexOnStartup(),
    warning: "embedding index startup reconcile failed - continuing",
  },
  {
    name: "shared materials",
    run: async ({ materials }) => void (await materials.materialIndexer.backfillGlobalMaterials()),
    warning: "material global-lane startup backfill failed - continuing",
  },
  {
    name: "watcher of the shared materials",
    run: ({ materials }) => materials.watchers.startGlobalMaterialWatcher(),
    warning: "material watcher (global) not started - continuing",
  },
  {
    name: "full-text search",
    async run({ database, textThreads, log }) {
      // It reads all of the indexes, while the page comes up. What has to be written sooner repairs them itself.
      await pause(FULL_TEXT_CHECK_MS, undefined, { ref: false });
      await repairFullText(database, textThreads, log);
    },
    warning: "full-text search was not checked - continuing",
  },
];

/**
 * The start, from top to bottom. A new service enters at its place: ground (local files, error handlers, registry), usage
 * metering and budget, old usage entries, work that the last run left unfinished, research proxy, model cores, background
 * indexing and its watchers, channels, window, key probes.
 */
export const startUpSteps: readonly Step<Application>[] = [
  {
    name: "key to the stored credentials",
    run: ({ platform }) => platform.credentials.prepare(),
    background: true,
  },
  {
    name: "local files in pages",
    run({ platform, allowedPaths }) {
      platform.files.serve(LOCAL_FILE_SCHEME, (address) => resolveBrimelFilePath(address, allowedPaths));
    },
  },
  { name: "uncaught errors", run: ({ log }) => installGlobalErrorHandlers(log) },
  {
    name: "first log entry",
    run({ log, platform }) {
      log.info({ platform: process.platform, version: platform.app.facts.version }, "desktop main starting");
    },
  },
  { name: "project registry", run: initProjectRegistryOrExit },
  {
    name: "copies of saved texts",
    run({ lastTexts }) {
      followWrittenFiles(lastTexts.keep);
      followWrittenFiles(keepSavedText);
    },
  },
  {
    name: "long project documents",
    run({ projectDocuments }) {
      setTurnPreparation(projectDocuments.prepareSave);
      setKnownProjects(projectDocuments.knownProject);
    },
  },
  {
    name: "plan of the project opened last",
    // The window is about to ask for it, and the browser takes as long to come up as a long plan takes to be read.
    async run({ smokeMode, projectRepository, projectDocuments }) {
      const [last] = smokeMode ? [] : projectRepository.listProjects();
      if (last) await projectDocuments.readAhead(last.path);
    },
    background: true,
    warning: "plan of the project opened last was not read ahead - continuing",
  },
  {
    name: "usage metering and budget",
    run({ usage }) {
      setGenerationUsageSink(usage.insertUsageLog);
      setBudgetGate(usage.budgetGate);
    },
  },
  {
    name: "old usage entries",
    run({ usage, preferencesFile, log }) {
      const pruned = usage.pruneExpiredLedger(preferencesFile.readUserPreferences().usageRetentionDays);
      if (pruned > 0) log.info({ pruned }, "usage ledger: startup retention prune removed expired rows");
    },
    warning: "usage ledger: startup retention prune failed (non-fatal)",
  },
  {
    name: "interrupted distillations",
    run({ isOnlyInstance, craft, log }) {
      const closed = isOnlyInstance ? craft.distillLedgers.closeStaleRunningDistills() : 0;
      if (closed > 0) log.info({ closed }, "craft distill: stale non-terminal ledgers reconciled to failed on startup");
    },
    warning: "craft distill: startup ledger reconciliation failed (non-fatal)",
  },
  {
    name: "interrupted deconstructions",
    run({ isOnlyInstance, deconstruction, log }) {
      const paused = isOnlyInstance ? deconstruction.jobs.reconcileStaleDeconJobsOnStartup() : 0;
      if (paused > 0) log.info({ paused }, "decon: stale running jobs reconciled to paused on startup");
    },
    warning: "decon: stale-job startup reconciliation failed (non-fatal)",
  },
  {
    name: "interrupted project copies",
    run(application) {
      if (application.isOnlyInstance) finishInterruptedCopies(application);
    },
    warning: "interrupted project copies could not be settled",
  },
  {
    name: "research proxy",
    async run({ research, researchProxy }) {
      research.guardBrowser();
      await researchProxy.applyResearchProxyFromDisk();
    },
    warning: "research proxy startup apply failed - continuing",
  },
  {
    name: "model core of the deconstruction",
    run: ({ deconstruction }) => deconstruction.modelCores.installDeconLlmCoreProduction(),
  },
  {
    name: "homes that the command-line agent left",
    async run({ isOnlyInstance, agyBridge }) {
      if (isOnlyInstance) await agyBridge.core.sweepStaleHomes();
    },
    background: true,
    warning: "agy-bridge: startup sweep of stale bridge homes failed (non-fatal)",
  },
  {
    name: "working folders that the command-line agent left",
    run({ isOnlyInstance, log }) {
      if (isOnlyInstance) sweepStaleAgyTempSessionDirs(log);
    },
  },
  {
    name: "file of the command-line text agent",
    async run({ isOnlyInstance, platform, textAgent }) {
      // Another version would take the file away from the author's window, which still works with it.
      if (!isOnlyInstance) return;
      // The first look at the keys may bring them over from older files, and then they are encrypted.
      await platform.credentials.prepare();
      textAgent.reconcileAtStartup();
    },
    background: true,
    warning: "agy-text-agent: startup reconcile failed (non-fatal)",
  },
  {
    name: "search indexes",
    async run(application) {
      const { isOnlyInstance, platform, log } = application;
      if (!isOnlyInstance) return;
      // Without the stored keys there would seem to be no embedding model.
      await platform.credentials.prepare();
      await runSteps(indexingSteps, application, log);
    },
    background: true,
    warning: "search indexes not brought up to date - continuing",
  },
  {
    name: "copy of the database",
    async run({ isOnlyInstance, smokeMode, database, textThreads, toolEvents, log }) {
      if (!isOnlyInstance || smokeMode) return;
      // By then the page hears what it is told, and the disk is free.
      await pause(DATABASE_COPY_MS, undefined, { ref: false });
      const damagedFile = database.mendedFrom();
      if (damagedFile) toolEvents.notifyUI({ type: "database:damaged", damagedFile });
      const damage = await keepCopies(database, textThreads, log);
      log.error({ err: damage }, "database is damaged - the next start mends it");
      toolEvents.notifyUI({ type: "database:damaged" });
    },
    background: true,
    warning: "database is no longer copied - continuing",
  },
  {
    name: "watcher of the craft folder",
    run({ isOnlyInstance, craft }) {
      if (isOnlyInstance) craft.folderWatcher.startCraftKbWatcher();
    },
    warning: "craft KB watcher not started - continuing",
  },
  { name: "channels", run: (application) => runSteps(registrationSteps, application, application.log) },
  {
    name: "agent runs that the last start left",
    async run(application) {
      if (application.isOnlyInstance) await reconcileStaleProjectRuns(application);
    },
    background: true,
    warning: "projectRunGate: stale-run reconciliation failed (non-fatal)",
  },
  {
    name: "notice of the command-line text agent",
    run: ({ toolEvents, platform }) =>
      installTextAgentDegradationEventFace(toolEvents.notifyUI, () => platform.windows.current() !== undefined),
  },
  { name: "main window", run: ({ createWindow }) => createWindow() },
  {
    name: "short plan of the project opened last",
    // The first plan takes by far the longest to read, and the browser now works alone for as long.
    async run({ smokeMode, projectRepository, projectDocuments }) {
      const [last] = smokeMode ? [] : projectRepository.listProjects();
      await pause(PAGE_BEGUN_MS);
      if (last) projectDocuments.readShort(last.path);
    },
    background: true,
    warning: "short plan of the project opened last was not read ahead - continuing",
  },
  {
    name: "logins of command-line keys",
    async run({ smokeMode, platform, keyProbes }) {
      const window = platform.windows.current();
      if (smokeMode || !window) return;
      // A refused login is known sooner than the page is there to tell of it.
      await new Promise<void>((resolve) => void window.on("loaded", resolve));
      await platform.credentials.prepare();
      await keyProbes.probeConfiguredCliKeysOnStartup();
    },
    background: true,
    warning: "cli probe: startup sweep failed (non-fatal)",
  },
  {
    name: "thread for long texts",
    run({ platform, textThreads }) {
      // The page may open the author's last project at once.
      platform.windows.current()?.on("loaded", textThreads.warmUp);
    },
  },
];

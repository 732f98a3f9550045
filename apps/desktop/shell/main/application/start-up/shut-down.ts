/*
 * Stops what the application keeps running when a quit arrives, and closes the database after
 * that. The steps go through runStep in list order, but none is awaited, so a slow one cannot
 * delay the quit. If a step asks for grace, the quit is held and the database stays open until the
 * time is over; otherwise it is closed straight away.
 */
import type { QuitNotice } from "@tessary/desktop-host";
import { projectFollowers } from "../project-lifecycle/project-followers";
import type { Application } from "./application";
import { runStep, type Step } from "./run-steps";

/** How long child processes of the command-line agent get to end by themselves. */
const ANTIGRAVITY_CLI_QUIT_GRACE_MS = 6000;

export interface ShutDown extends Application {
  /** Keeps the process alive, without windows, for the grace period. */
  askForGrace(): void;
}

/** A quit never waits for a step and never fails by one, so each says what to log when it fails. */
export type ShutDownStep = Step<ShutDown> & { warning: string };

/** What is stopped before the database closes. */
const shutDownSteps = ({ indexWatchers, materials }: Application): readonly ShutDownStep[] => [
  {
    name: "plan for the next start",
    run: ({ projectDocuments }) => projectDocuments.keepForNextStart(),
    warning: "plan was not kept for the next start",
  },
  {
    name: "watcher of the craft folder",
    run: ({ craft }) => craft.folderWatcher.stopCraftKbWatcher(),
    warning: "stopCraftKbWatcher on quit failed",
  },
  {
    name: "watcher of the open project",
    run: ({ projectWatcher }) => projectWatcher.unwatchProject(),
    warning: "project watcher did not stop on quit",
  },
  {
    name: "index of the open project",
    run: ({ openProject }) => openProject.stopIndexing(),
    warning: "index of the open project did not stop on quit",
  },
  ...projectFollowers(indexWatchers, materials.watchers).map(({ name, stop, stopWarning }) => ({
    name,
    run: stop,
    warning: stopWarning,
  })),
  {
    name: "watcher of the shared materials",
    run: materials.watchers.stopGlobalMaterialWatcher,
    warning: "stopGlobalMaterialWatcher on quit failed",
  },
  {
    name: "command-line text driver",
    run: ({ commandLineTextDriver }) => commandLineTextDriver.dispose(),
    warning: "disposeAntigravityCliDriver on quit failed",
  },
  {
    name: "command-line bridge",
    run: ({ agyBridge }) => agyBridge.core.pool.dispose(),
    warning: "disposeAgyBridgeRuntime on quit failed",
  },
  {
    name: "sessions of the command-line bridge",
    run: ({ agyBridge }) => agyBridge.registry.disposeAll(),
    warning: "agy-bridge registry disposeAll on quit failed",
  },
  {
    name: "command-line agent",
    // Comes after the steps that dispose of the driver and the bridge. A run in which neither was
    // used quits without the delay.
    run({ modelGateway, agyBridge, askForGrace }) {
      if (modelGateway.wasAntigravityCliUsed() || agyBridge.turns.wasAgyBridgeUsed()) askForGrace();
    },
    warning: "command-line agent on quit failed",
  },
];

/**
 * The default list is built from this very application; a caller may pass its own steps instead.
 */
export function shutDown(application: Application, quit: QuitNotice, steps = shutDownSteps(application)): void {
  const { database, log, platform } = application;
  let graceWanted = false;
  const context: ShutDown = {
    ...application,
    askForGrace() {
      graceWanted = true;
    },
  };
  // An async function runs up to its first await as soon as it is called, so a step that calls
  // askForGrace synchronously has set graceWanted before it is read below. A call made after an
  // await would come too late.
  for (const step of steps) void runStep(step, context, log);

  const closeDatabase = { name: "database", run: database.closeForGood, warning: "closeDb on quit failed" };
  if (!graceWanted) {
    void runStep(closeDatabase, context, log);
    return;
  }
  // Without the hold the process could end before the timer fires. After 6000 ms the database is
  // closed first and the exit follows.
  quit.hold();
  setTimeout(() => {
    void runStep(closeDatabase, context, log);
    log.info("antigravity-cli quit grace elapsed — forcing app exit");
    platform.app.exit(0);
  }, ANTIGRAVITY_CLI_QUIT_GRACE_MS);
}

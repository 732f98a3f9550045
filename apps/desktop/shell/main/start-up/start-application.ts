import { type ApplicationOptions, createApplication } from "./application";
import { endFailedStart } from "./failed-start";
import { runSteps } from "./run-steps";
import { shutDown } from "./shut-down";
import { startUpSteps } from "./start-up-steps";

/** Starts the application, or shows the window of the one that already runs on the same data. */
export async function startApplication(options: Omit<ApplicationOptions, "isOnlyInstance">): Promise<void> {
  const { platform, log, smokeMode } = options;
  try {
    // An unattended run takes no lock: it neither shuts the author out nor disturbs an open window.
    const runsElsewhere = smokeMode
      ? await platform.app.isRunningElsewhere()
      : (await platform.app.start()) === "already-running";
    if (runsElsewhere && !smokeMode) return platform.app.exit(0);

    const application = createApplication({ ...options, isOnlyInstance: !runsElsewhere });
    platform.app.onWillQuit((quit) => shutDown(application, quit));
    platform.app.onWindowsClosed(() => {
      // On macOS an application outlives its windows.
      if (process.platform !== "darwin") platform.app.quit();
    });
    await runSteps(startUpSteps, application, log);
  } catch (error) {
    log.fatal({ err: error }, "start failed");
    endFailedStart(options, error instanceof Error ? error.message : String(error));
  }
}

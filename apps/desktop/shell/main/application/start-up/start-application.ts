import { reuseCompiledCode } from "../../ground/compiled-code";
import type { Logger } from "../../ground/logging/process-logger";
import { emptyMainWindow } from "../main-window/empty-main-window";
import { readInterfaceScale } from "../user-preferences/interface-scale";
import type { ApplicationOptions } from "./application";
import { endFailedStart } from "./failed-start";

export interface StartOptions extends Omit<ApplicationOptions, "isOnlyInstance" | "log"> {
  /** The logger is one of the things that are loaded while the window comes up. */
  openLog(): Promise<Logger>;
}

/** Starts the application, or shows the window of the one that already runs on the same data. */
export async function startApplication({ openLog, ...options }: StartOptions): Promise<void> {
  const { platform, home, smokeMode } = options;
  try {
    // An unattended run takes no lock: it neither shuts the author out nor disturbs an open window.
    const runsElsewhere = smokeMode
      ? await platform.app.isRunningElsewhere()
      : (await platform.app.start()) === "already-running";
    if (runsElsewhere && !smokeMode) return platform.app.exit(0);

    // The window takes longer to come up than everything else takes to load, so nothing is loaded before it starts.
    platform.windows.startAhead(await emptyMainWindow(platform, readInterfaceScale(home), smokeMode));
    reuseCompiledCode();
    const { runApplication } = await import("./run-application");
    await runApplication({ ...options, log: await openLog(), isOnlyInstance: !runsElsewhere });
  } catch (error) {
    const log = await openLog();
    log.fatal({ err: error }, "start failed");
    endFailedStart(options, error instanceof Error ? error.message : String(error));
  }
}

import { type ApplicationOptions, createApplication } from "./application";
import { createWindowRecovery } from "./lost-window";
import { runSteps } from "./run-steps";
import { shutDown } from "./shut-down";
import { startUpSteps } from "./start-up-steps";

/** Walks through the start. From its end on, the application runs by what happens in its window. */
export async function runApplication(options: ApplicationOptions): Promise<void> {
  const { platform, log } = options;
  const application = createApplication(options);
  platform.app.onWillQuit((quit) => shutDown(application, quit));
  const reopenWindow = createWindowRecovery(options, application.createWindow);
  platform.app.onWindowsClosed((why) => {
    if (why === "browser-gone") reopenWindow();
    else platform.app.quit();
  });
  await runSteps(startUpSteps, application, log);
}

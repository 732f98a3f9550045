import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";

/**
 * Asks the main process to follow the project's folder until the returned function is called. When it refuses, the
 * project can still be worked on.
 */
export function watchProject(desktop: BrimelDesktop, projectPath: string): () => void {
  const warn = (error: unknown) => console.warn("[watchProject] the folder is not followed:", errorMessage(error));
  desktop.watchProject(projectPath).catch(warn);
  return () => {
    desktop.unwatchProject().catch(warn);
  };
}

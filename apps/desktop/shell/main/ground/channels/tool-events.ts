import type { ProjectQuarantine, ToolEvent } from "@tessary/shared-contracts";
import type { DesktopChannels } from "./desktop-channels";

export type ToolEvents = ReturnType<typeof createToolEvents>;

/** Tells the pages of every window what happened. A sender never learns whether a page heard it. */
export function createToolEvents(channels: Pick<DesktopChannels, "push">) {
  const notifyUI = (event: ToolEvent): void => channels.push("tool:event", event);
  return {
    notifyUI,
    notifyProjectQuarantined(projectPath: string, { backupPath, reason, recovered }: ProjectQuarantine): void {
      notifyUI({ type: "project:quarantined", projectPath, backupPath, reason, recovered });
    },
    /** After every change of a project's versions. */
    notifyGitChanged: (projectPath?: string): void => notifyUI({ type: "git:changed", projectPath }),
  };
}

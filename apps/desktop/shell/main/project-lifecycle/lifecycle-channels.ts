/*
 * Connects the channels for duplicating, renaming and deleting a project with the lifecycle
 * functions. Deletion alone takes a step before that.
 */
import type { SystemOpener } from "@tessary/desktop-host";
import { isFilledText } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../channels/desktop-channels";
import type { Logger } from "../logging/process-logger";
import type { ProjectLifecycle } from "./project-lifecycle";
import { stopAgents } from "./stop-agents";

export function registerProjectLifecycleIpc(
  channels: DesktopChannels,
  { duplicateProject, renameProject, deleteProject }: ProjectLifecycle,
  { moveToTrash }: Pick<SystemOpener, "moveToTrash">,
  log: Logger,
): void {
  channels.answer("project:duplicate", duplicateProject);
  channels.answer("project:rename", renameProject);
  channels.answer("project:delete", async (projectPath) => {
    // Waits for the agents to be stopped before the deletion starts. A path that is no filled text
    // skips this and reaches `deleteProject` as it came.
    if (isFilledText(projectPath)) await stopAgents(projectPath, log);
    return deleteProject(projectPath, moveToTrash);
  });
}

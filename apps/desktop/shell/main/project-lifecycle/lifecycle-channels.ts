import type { SystemOpener } from "@tessary/desktop-host";
import type { DesktopChannels } from "../channels/desktop-channels";
import type { ProjectLifecycle } from "./project-lifecycle";

export function registerProjectLifecycleChannels(
  channels: DesktopChannels,
  { duplicateProject, renameProject, deleteProject }: ProjectLifecycle,
  { moveToTrash }: Pick<SystemOpener, "moveToTrash">,
): void {
  channels.answer("project:duplicate", duplicateProject);
  channels.answer("project:rename", renameProject);
  channels.answer("project:delete", (projectPath) => deleteProject(projectPath, moveToTrash));
}

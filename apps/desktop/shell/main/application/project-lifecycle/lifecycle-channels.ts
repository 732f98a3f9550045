/*
 * Binds the page's requests about whole projects to the functions that carry them out. Watching,
 * unwatching, duplicating and renaming pass straight through, while deletion is wrapped in work on
 * the agents before and after it.
 */
import type { SystemOpener } from "@tessary/desktop-host";
import { isFilledText } from "@tessary/shared-contracts";
import type { AgentHost } from "../../agents/agent/agent-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { OpenProject } from "./open-project";
import type { ProjectLifecycle } from "./project-lifecycle";
import { forgetPausedChapter, stopAgents } from "./stop-agents";

export interface LifecycleChannelsNeeds {
  projectLifecycle: ProjectLifecycle;
  openProject: Pick<OpenProject, "watchProject" | "unwatchProject">;
  system: Pick<SystemOpener, "moveToTrash">;
  agentHost: Pick<AgentHost, "getAgentRuntime" | "stopProjectWork">;
  log: Logger;
}

export function registerProjectLifecycleIpc(channels: DesktopChannels, needs: LifecycleChannelsNeeds): void {
  const { openProject, system, agentHost, log } = needs;
  const { duplicateProject, renameProject, deleteProject } = needs.projectLifecycle;
  channels.answer("project:watch", openProject.watchProject);
  channels.answer("project:unwatch", openProject.unwatchProject);
  channels.answer("project:duplicate", duplicateProject);
  channels.answer("project:rename", renameProject);
  channels.answer("project:delete", async (projectPath) => {
    // Agents are stopped before the folder goes. A request without a usable path skips this step
    // but still reaches deleteProject, which answers an empty path with "operation-failed".
    if (isFilledText(projectPath)) await stopAgents(agentHost, projectPath, log);
    const answer = await deleteProject(projectPath, system.moveToTrash);
    // After a refusal the project is still there, so its paused chapter is kept.
    if (answer.ok) forgetPausedChapter(agentHost, projectPath);
    return answer;
  });
}

import { join } from "node:path";
import type { Platform } from "@tessary/desktop-host";
import { createDesktopChannels } from "../channels/desktop-channels";
import { createDatabase } from "../database/connection";
import { createGitVersioning } from "../git-versioning/git-versioning";
import type { Logger } from "../logging/process-logger";
import { type MainWindowNeeds, openMainWindow } from "../main-window/open-main-window";
import { createModelSettings } from "../model-settings/model-config";
import { createResearchProxy } from "../model-settings/research-proxy";
import { createAllowedPaths } from "../path-safety/allowed-paths";
import { createProjectDocuments } from "../project-document/project-documents";
import { createQuarantine } from "../project-document/quarantine";
import { createProjectLifecycle } from "../project-lifecycle/project-lifecycle";
import { createProjectRepository } from "../project-registry/project-repository";
import { createStoryMemory } from "../story-memory/story-memory";
import { createToolEvents } from "../tool-events/notify";
import { createProjectWatcher } from "../tool-events/project-watcher";
import { createUpdates } from "../updates/updates";
import { createPreferencesFile } from "../user-preferences/preferences-file";

export interface ApplicationOptions extends Pick<MainWindowNeeds, "pages" | "bridge"> {
  platform: Platform;
  log: Logger;
  /** The author's home folder; the system keeps its own data in ".brimel" inside it. */
  home: string;
  /** An unattended run that ends as soon as the hidden window has drawn its first frame. */
  smokeMode: boolean;
  /**
   * False in a smoke run beside the author's own window. Work that looks interrupted is then still running over there,
   * and nothing may be reconciled.
   */
  isOnlyInstance: boolean;
  /** Owner and name of the repository that publishes releases; empty when there is none. */
  updateRepository: string;
}

/** What the steps of start, channel registration and shut-down work with. */
export type Application = ReturnType<typeof createApplication>;

/** Builds the services of the main process. Nothing is opened, registered or shown before the start. */
export function createApplication(options: ApplicationOptions) {
  const { platform, log, home, smokeMode, isOnlyInstance, updateRepository } = options;
  const channels = createDesktopChannels(platform.messages);
  const updates = createUpdates({ platform, channels, log, repository: updateRepository, fetchReply: fetch });
  const database = createDatabase({
    dataHome: join(home, ".brimel"),
    resourcesDir: platform.app.facts.resourcesDir,
    log,
  });
  const allowedPaths = createAllowedPaths(home);
  const toolEvents = createToolEvents(channels);
  const quarantine = createQuarantine(home);
  const preferencesFile = createPreferencesFile(home, log);
  const projectDocuments = createProjectDocuments({ quarantine, toolEvents, log });
  const projectRepository = createProjectRepository(database);
  return {
    platform,
    log,
    home,
    smokeMode,
    isOnlyInstance,
    channels,
    updates,
    allowedPaths,
    toolEvents,
    gitVersioning: createGitVersioning({ toolEvents, log }),
    projectWatcher: createProjectWatcher({ toolEvents, allowedPaths, log }),
    projectDocuments,
    storyMemory: createStoryMemory(quarantine),
    database,
    preferencesFile,
    modelSettings: createModelSettings({ home, credentials: platform.credentials, log }),
    researchProxy: createResearchProxy({ home, research: platform.research, log }),
    projectRepository,
    projectLifecycle: createProjectLifecycle({
      database,
      projectRepository,
      projectDocuments,
      allowedPaths,
      toolEvents,
      log,
    }),
    openWindow: () =>
      openMainWindow({ ...options, channels, updates, preferences: preferencesFile.readUserPreferences }),
  };
}

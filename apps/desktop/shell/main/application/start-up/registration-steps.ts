/*
 * Sets the projects root and the folders for prompts and prose rules, then connects the
 * application's services to the channels through which a page calls them. Each step gets the one
 * shared Application and hands on either the whole object, a copy with one service added under
 * another name, or just a few of its services. None is marked as background, so runSteps finishes
 * one before it begins the next. The folder on disk is the sole step with a warning; a failure in
 * any other one is thrown out of runSteps and the later families stay unregistered.
 */
import { mkdirSync } from "node:fs";
import { registerAgentIpc } from "../../agents/agent/agent-channels";
import { registerTessaryChainIpc } from "../../agents/chapter-chain/chain-channels";
import { registerAgyBridgeIpc } from "../../agents/command-line-agent/bridge/channels";
import { registerCommandLineAgentIpc } from "../../agents/command-line-agent/command-line-agent-channels";
import { registerLintIpc } from "../../agents/prose-lint/lint-channels";
import { registerTaskIpc } from "../../agents/task-records/task-records";
import { registerLogIpc } from "../../ground/logging/log-channels";
import { registerCraftIpc } from "../../library/craft/craft-channels";
import { registerTessaryCraftIpc } from "../../library/craft/craft-index-channels";
import { registerDeconIpc } from "../../library/deconstruction/deconstruction-channels";
import { registerDocxIpc } from "../../library/document-reading/docx-channels";
import { registerInboxAttachmentIpc } from "../../library/inbox-attachments/inbox-channels";
import { registerMaterialIpc } from "../../library/materials/material-channels";
import { registerResearchConfigIpc } from "../../library/research/research-channels";
import { registerModelGatewayIpc } from "../../models/model-gateway/model-channels";
import { registerConfigIpc } from "../../models/model-settings/config-channels";
import { registerModelListIpc } from "../../models/model-settings/list-remote-models";
import { registerUsageIpc } from "../../models/usage/usage-channels";
import { registerAuthorProfileIpc } from "../../story/author-profile/author-profile-channels";
import { registerFieldSyncIpc } from "../../story/field-sync/field-channels";
import { registerSettingMdIpc } from "../../story/setting-documents/setting-channels";
import { registerTessaryIndexIpc } from "../../story/story-index/index-channels";
import { registerStorySyncIpc } from "../../story/story-sync/run-story-sync";
import { createOutlineFollower } from "../../story/world-state/follow-outline";
import { registerWorldIpc } from "../../story/world-state/world-channels";
import { registerAssetIpc } from "../../workspace/asset-library/asset-channels";
import { registerGitIpc } from "../../workspace/git-versioning/git-channels";
import { registerProjectMetaIpc } from "../../workspace/project-document/document-channels";
import { registerProjectFileIpc } from "../../workspace/project-files/file-channels";
import { registerProjectRegistryIpc } from "../../workspace/project-registry/registry-channels";
import { registerShellIpc } from "../main-window/shell-channels";
import { registerWindowIpc } from "../main-window/window-channels";
import { registerProjectLifecycleIpc } from "../project-lifecycle/lifecycle-channels";
import { registerUpdateIpc } from "../updates/update-channels";
import { registerPreferencesIpc } from "../user-preferences/preference-channels";
import { wireAgentPromptsDir } from "./agent-prompts-dir";
import type { Application } from "./application";
import { wireRulesetsDir } from "./rulesets-dir";
import type { Step } from "./run-steps";

/** Every family of channels, registered before the first page can call it. A family that is still to come has its place. */
export const registrationSteps: readonly Step<Application>[] = [
  {
    name: "projects root",
    // Must come before the next step, which asks allowedPaths for the root that is set here. The
    // documents folder is read from the platform's facts at the moment the step runs, not when
    // this list is built.
    run: ({ platform, allowedPaths }) => allowedPaths.initProjectsRoot(platform.app.facts.documentsDir),
  },
  {
    name: "projects root on disk",
    // With recursive set, a folder that already exists is no error and missing parents are made
    // too, so a second start passes here like the first. If the disk refuses, the warning is
    // logged and the registrations below still go ahead.
    run: ({ allowedPaths }) => mkdirSync(allowedPaths.getProjectsRoot(), { recursive: true }),
    warning: "projects root could not be created",
  },
  { name: "agent prompts", run: ({ platform, log }) => wireAgentPromptsDir(platform.app.facts, log) },
  { name: "rules for prose", run: wireRulesetsDir },
  { name: "project files", run: (application) => registerProjectFileIpc(application.channels, application) },
  { name: "project documents", run: (application) => registerProjectMetaIpc(application.channels, application) },
  {
    name: "Word files",
    // The registrar looks for dialogs at the top level of its dependencies, while the application
    // keeps them under platform, so a copy carries both. The copy is shallow: the services in it
    // are the same objects, but a property replaced on the application afterwards would not show
    // up in it.
    run: (application) =>
      registerDocxIpc(application.channels, { ...application, dialogs: application.platform.dialogs }),
  },
  {
    name: "project registry",
    // What the registrar returns becomes the outcome of the step. A promise would be awaited
    // before the next family is registered, and just the exact string "stop" would end the list
    // early.
    run: (application) =>
      registerProjectRegistryIpc(application.channels, { ...application, dialogs: application.platform.dialogs }),
  },
  {
    name: "project lifecycle",
    // Here it is the platform's system object that is lifted to the top level, in the same way as
    // the dialogs above.
    run: (application) =>
      registerProjectLifecycleIpc(application.channels, { ...application, system: application.platform.system }),
  },
  { name: "window", run: ({ channels, platform }) => registerWindowIpc(channels, platform.windows) },
  {
    name: "system",
    // The registrar is given these two services and not the application, so a handler that comes
    // to need another one has to have it added here.
    run: ({ channels, platform, allowedPaths }) =>
      registerShellIpc(channels, { system: platform.system, allowedPaths }),
  },
  { name: "model settings", run: (application) => registerConfigIpc(application.channels, application) },
  { name: "model lists", run: ({ channels, modelSettings }) => registerModelListIpc(channels, modelSettings) },
  { name: "preferences", run: (application) => registerPreferencesIpc(application.channels, application) },
  { name: "models", run: ({ channels, modelGateway }) => registerModelGatewayIpc(channels, modelGateway) },
  { name: "command-line bridge", run: (application) => registerAgyBridgeIpc(application.channels, application) },
  { name: "command-line agent", run: (application) => registerCommandLineAgentIpc(application.channels, application) },
  { name: "usage", run: (application) => registerUsageIpc(application.channels, application) },
  { name: "story sync", run: ({ channels, models }) => registerStorySyncIpc(channels, models) },
  { name: "field sync", run: (application) => registerFieldSyncIpc(application.channels, application) },
  {
    name: "saved projects",
    // Registers no channel. It subscribes two listeners to the saving of a project: one follows
    // the outline, the other passes the news on through toolEvents.
    run(application) {
      const { projectDocuments, toolEvents } = application;
      // The follower is made once, when the step runs, and that one function serves the saves from
      // then on. Creating it inside a callback would give every save a new follower, without
      // whatever the last one had kept.
      projectDocuments.subscribeProjectSaved(createOutlineFollower(application));
      // Sends the event whenever the listener is called, with the path of the saved project and
      // without checking whether the outline really differs. A receiver has to compare for itself
      // if that matters to it.
      projectDocuments.subscribeProjectSaved((projectPath) =>
        toolEvents.notifyUI({ type: "outline:changed", projectPath }),
      );
    },
  },
  { name: "tasks", run: ({ channels, taskRecords }) => registerTaskIpc(channels, taskRecords) },
  {
    name: "assets",
    // Needs the dialogs at the top level too, next to the rest of the application.
    run: (application) =>
      registerAssetIpc(application.channels, { ...application, dialogs: application.platform.dialogs }),
  },
  { name: "log", run: ({ channels, log, platform }) => registerLogIpc(channels, log, platform.system) },
  {
    name: "updates",
    // The version is handed over as a plain value, read once from the platform's facts while the
    // step runs.
    run: ({ channels, updates, platform }) => registerUpdateIpc(channels, updates, platform.app.facts.version),
  },
  {
    name: "versions",
    // The registrar knows the service as versions, the application as gitVersioning. The copy
    // holds it under both names, so renaming the application's field means changing this line as
    // well.
    run: (application) => registerGitIpc(application.channels, { ...application, versions: application.gitVersioning }),
  },
  { name: "agent", run: (application) => registerAgentIpc(application.channels, application) },
  { name: "craft index", run: (application) => registerTessaryCraftIpc(application.channels, application) },
  { name: "story index", run: (application) => registerTessaryIndexIpc(application.channels, application) },
  { name: "chapter chain", run: (application) => registerTessaryChainIpc(application.channels, application) },
  { name: "setting documents", run: (application) => registerSettingMdIpc(application.channels, application) },
  { name: "author profile", run: (application) => registerAuthorProfileIpc(application.channels, application) },
  { name: "research", run: (application) => registerResearchConfigIpc(application.channels, application) },
  { name: "prose lint", run: (application) => registerLintIpc(application.channels, application) },
  { name: "world state", run: (application) => registerWorldIpc(application.channels, application) },
  { name: "inbox attachments", run: (application) => registerInboxAttachmentIpc(application.channels, application) },
  { name: "materials", run: (application) => registerMaterialIpc(application.channels, application) },
  { name: "craft cards", run: (application) => registerCraftIpc(application.channels, application) },
  { name: "deconstruction", run: (application) => registerDeconIpc(application.channels, application) },
];

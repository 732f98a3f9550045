/*
 * Puts the main process together by hand: each service is created in order of dependence and
 * handed what it works with as plain arguments. `storyIndexNeeds` bundles what the services around
 * the story index share, and `services` gathers nearly everything for the tool handlers, the
 * command-line bridge, the agent host and the project lifecycle. Some services need one that is
 * built later; they receive a small function that looks it up when called, so none of these may be
 * called while the application is still being built. The result is one object, from which the
 * `Application` type is derived.
 */
import { join } from "node:path";
import type { Platform } from "@tessary/desktop-host";
import { setCliTextDriver } from "@tessary/model-protocols";
import { z } from "zod";
import zhCN from "zod/v4/locales/zh-CN.js";
import { type AgentHost, createAgentHost } from "../../agents/agent/agent-host";
import { createChapterLanding } from "../../agents/chapter-chain/accept-chapter";
import { createTextAgent } from "../../agents/command-line-agent/agent-files/text-agent";
import { createAgyBridge } from "../../agents/command-line-agent/bridge/agy-bridge";
import { createKeyProbes } from "../../agents/command-line-agent/keys/probe-login";
import { defaultAgyPoolDeps } from "../../agents/command-line-agent/processes/spawn-agent";
import { createAntigravityCliDriver } from "../../agents/command-line-agent/text-driver";
import { createTaskRecords } from "../../agents/task-records/task-records";
import { createToolHandlers } from "../../agents/tool-handlers/handler-table";
import { createToolDispatcher } from "../../agents/tool-handlers/tool-dispatcher";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { createToolEvents } from "../../ground/channels/tool-events";
import { createDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createTextThreads } from "../../ground/text-thread/text-threads";
import { createCraft } from "../../library/craft/craft";
import { generateCraftDistill } from "../../library/craft/distillation/distill-model";
import { createCraftDistillation } from "../../library/craft/distillation/distillation";
import { createDeconstruction } from "../../library/deconstruction/deconstruction";
import { generateChapterFallback } from "../../library/materials/ingestion/material-model";
import { createMaterials, type Materials } from "../../library/materials/materials";
import { createPictureReading } from "../../library/picture-reading/picture-reading";
import { createResearch } from "../../library/research/research";
import { createCircuitBreaker } from "../../models/model-gateway/circuit-breaker";
import { createImageParts } from "../../models/model-gateway/image-parts";
import { createModelGateway } from "../../models/model-gateway/model-gateway";
import { createModelResolution } from "../../models/model-gateway/resolve-model";
import { createModelSettings } from "../../models/model-settings/model-config";
import { createResearchProxy } from "../../models/model-settings/research-proxy";
import { createUsage } from "../../models/usage/usage";
import { createForgetChapter } from "../../story/chapters/forget-chapter";
import { createFieldEdits } from "../../story/field-sync/field-edits";
import {
  createGoneChaptersNotice,
  createMentionLedgerDegrade,
  createOutsideRewriteNotice,
} from "../../story/mentions/chapter-rewritten";
import { createMentionStore } from "../../story/mentions/mention-store";
import { defaultEmbed, type Embed } from "../../story/story-index/embedding-calls";
import { createIndexWatchers } from "../../story/story-index/index-watchers";
import { createStoryIndex } from "../../story/story-index/story-index";
import { createStoryMemory } from "../../story/story-memory/story-memory";
import { migrateWorldSubjectIds } from "../../story/world-state/migrate-subject-ids";
import { createWorldStore } from "../../story/world-state/world-store";
import { createAssetRecords } from "../../workspace/asset-library/asset-records";
import { createFollowRenamedPictures } from "../../workspace/asset-library/follow-renamed-pictures";
import { createArrivingFiles } from "../../workspace/folder-watching/arriving-files";
import { createProjectWatcher } from "../../workspace/folder-watching/project-watcher";
import { createGitVersioning } from "../../workspace/git-versioning/git-versioning";
import { createLastTexts } from "../../workspace/local-history/last-texts";
import { createFileMoves } from "../../workspace/local-history/move-into-place";
import { createLastPlans } from "../../workspace/project-document/last-plans";
import { createPlanForNextStart } from "../../workspace/project-document/plan-for-next-start";
import { createProjectDocuments } from "../../workspace/project-document/project-documents";
import { createQuarantine } from "../../workspace/project-document/quarantine";
import { createUnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";
import { createWindow, type MainWindowNeeds } from "../main-window/create-window";
import { createOpenProject } from "../project-lifecycle/open-project";
import { createProjectLifecycle } from "../project-lifecycle/project-lifecycle";
import { createUpdates } from "../updates/updates";
import { createPreferencesFile } from "../user-preferences/preferences-file";

/**
 * `pages` and `bridge` are not used by the services; they travel with the options to the main
 * window.
 */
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
  /** The built program of the threads that work on texts. */
  textThreadProgram: string;
  /** Owner and name of the repository that publishes releases; empty when there is none. */
  updateRepository: string;
}

/** What the steps of start, channel registration and shut-down work with. */
export type Application = ReturnType<typeof createApplication>;

/** Builds the services of the main process. Nothing is opened, registered or shown before the start. */
export function createApplication(options: ApplicationOptions) {
  const { platform, log, home, smokeMode, isOnlyInstance, textThreadProgram, updateRepository } = options;
  // What a schema refuses is read by authors, in the replies of tools.
  z.config(zhCN());
  // Comes first because many services below push their news to the window through these channels.
  const channels = createDesktopChannels(platform.messages);
  const updates = createUpdates({ platform, channels, log, repository: updateRepository, fetchReply: fetch });
  const textThreads = createTextThreads(textThreadProgram);
  // Mending is tied to being the only instance: what looks broken or half done may be another
  // instance's work in progress.
  const database = createDatabase({
    dataHome: join(home, ".brimel"),
    resourcesDir: platform.app.facts.resourcesDir,
    log,
    textThreads,
    mayMend: isOnlyInstance,
    // The connection comes in as an argument, because the constant `database` has no value until
    // createDatabase has returned.
    migrateRows: (db) => migrateWorldSubjectIds(db, log),
  });
  const allowedPaths = createAllowedPaths(home);
  const toolEvents = createToolEvents(channels);
  const quarantine = createQuarantine(home);
  const fileMoves = createFileMoves(home, log);
  const preferencesFile = createPreferencesFile(home, log);
  const arrivingFiles = createArrivingFiles();
  // The quarantine, the file moves and the arriving files are created above and not in place,
  // because other services receive the same objects further down.
  const projectDocuments = createProjectDocuments({
    quarantine,
    arrivingFiles,
    fileMoves,
    toolEvents,
    lastPlans: createLastPlans(home, log),
    planForNextStart: createPlanForNextStart(join(home, ".brimel", "plan-for-next-start"), textThreadProgram),
    textThreads,
    log,
  });
  const projectRepository = createProjectRepository(database);
  const modelSettings = createModelSettings({ home, credentials: platform.credentials, log });
  // Taken off its object and handed on as a bare function, so its implementation must not come to
  // rely on `this`. The same holds for the other functions taken out like this below.
  const { readModelConfig } = modelSettings;
  const models = createModelResolution(modelSettings);
  const imageParts = createImageParts({
    models,
    readModelConfig,
    allowedPaths,
    // Reads the registry at each call, so a project registered after the start is included as
    // well.
    listProjectDirs: () => projectRepository.listProjects().map(({ path }) => path),
    notifyRelayProgress: (progress) => channels.push("image-relay-progress", progress),
    log,
  });
  const pictureReading = createPictureReading({ pictures: platform.pictures, readModelConfig, models, log });
  // Joined on afterwards: the image parts are built without a way to prepare pictures, and the
  // agents' side of them gets it here, once the picture reading exists.
  imageParts.installAgentImagePartsCore(pictureReading.prepareVisionImage);
  const textAgent = createTextAgent({ home, readModelConfig, log });
  const { resolveTextAgent } = textAgent;
  const commandLineTextDriver = createAntigravityCliDriver(defaultAgyPoolDeps(), { resolveTextAgent });
  // Sets the driver for the model-protocols package as a whole and not for one gateway. A second
  // application in the same process would set it again.
  setCliTextDriver(commandLineTextDriver.generateText);
  const modelGateway = createModelGateway({ models, imageParts, breaker: createCircuitBreaker(log), log });
  const worldStore = createWorldStore(database);
  const { resolveEmbeddingModel, resolveSummaryModel, resolveModelToCall } = models;
  // Resolves the model afresh for each call and passes the remaining arguments through unchanged,
  // so callers can hold on to `embed` while the settings change.
  const embed: Embed = async (model, ...call) => defaultEmbed(await resolveModelToCall(model), ...call);
  // Spread into craft, the story index, its watchers, materials, distillation and deconstruction,
  // among others. Something added here reaches them all, and a property written after the spread
  // overrides the shared one.
  const storyIndexNeeds = {
    database,
    projectRepository,
    projectDocuments,
    worldStore,
    resolveEmbeddingModel,
    // The name inside the body means the constant taken from `models` above: a method in an object
    // literal creates no variable of its own, so this does not call itself.
    async resolveSummaryModel() {
      const model = resolveSummaryModel();
      // Without a summary model, the missing value is passed on as it is and nothing is resolved
      // for a call.
      return model && resolveModelToCall(model);
    },
    embed,
    log,
  };
  // Craft and materials need each other. Craft is built first, because materials take its cards
  // and distillation ledgers as finished objects.
  const craft = createCraft({
    ...storyIndexNeeds,
    home,
    resourcesDir: platform.app.facts.resourcesDir,
    // `materials` is declared further down. The arrow function reads it when called; passing the
    // method directly, or calling this while craft is being built, would throw a ReferenceError.
    renewMaterials: (resolveModel) => materials.materialIndexer.renewSharedMaterials(resolveModel),
  });
  const mentionStore = createMentionStore({ database, worldStore, log });
  const degradeMentionLedgerForChapterFile = createMentionLedgerDegrade({ ...storyIndexNeeds, mentionStore });
  const assetRecords = createAssetRecords(database);
  // Built after craft, whose function for renewing vectors is handed over directly.
  const storyIndex = createStoryIndex({
    ...storyIndexNeeds,
    textThreads,
    onOtherText: createOutsideRewriteNotice(degradeMentionLedgerForChapterFile),
    renewCraftVectors: craft.documents.renewStaleVectors,
    // Also looked up at the call, since the materials do not exist yet at this point.
    renewProjectMaterials: (...renewed) => materials.materialIndexer.renewProjectMaterials(...renewed),
  });
  const indexWatchers = createIndexWatchers({ ...storyIndexNeeds, storyIndex, allowedPaths });
  const projectWatcher = createProjectWatcher({ toolEvents, allowedPaths, log });
  // The platform's `research` is renamed to `browser` here, because the next line gives the name
  // `research` to the service built on it.
  const { credentials, research: browser } = platform;
  const research = createResearch({ home, credentials, browser, textThreads, log });
  // The type is written out because craft refers to `materials` while this call in turn takes
  // parts of craft; left to inference, the compiler could go round in a circle.
  const materials: Materials = createMaterials({
    ...storyIndexNeeds,
    home,
    cards: craft.tessaryCraftCardRepository,
    distillLedgers: craft.distillLedgers,
    parseDocumentToMarkdown: research.parseDocumentToMarkdown,
    // Binds the model gateway, so that materials can ask for text without knowing the gateway.
    generateText: (request) => generateChapterFallback(modelGateway, request),
    textThreads,
    toolEvents,
    channels,
    allowedPaths,
  });
  // Comes after the watchers, the story index and the materials, which it takes as finished
  // objects.
  const openProject = createOpenProject({
    projectWatcher,
    indexWatchers,
    storyIndex,
    materials,
    projectRepository,
    toolEvents,
    log,
  });
  // The common bundle for what is built last. A service added here is also offered to the tool
  // handlers and the project lifecycle, and becomes part of `Application`. The dispatcher, the
  // bridge and the agent host are not in it, since they are themselves built from it.
  const services = {
    platform,
    log,
    home,
    channels,
    updates,
    allowedPaths,
    toolEvents,
    textThreads,
    gitVersioning: createGitVersioning({ fileMoves, toolEvents, textThreads, log }),
    arrivingFiles,
    unsavedTexts: createUnsavedTexts(home, { projectRepository, log }),
    lastTexts: createLastTexts(home, log),
    projectWatcher,
    openProject,
    projectDocuments,
    fieldEdits: createFieldEdits(projectDocuments),
    storyMemory: createStoryMemory(quarantine),
    database,
    taskRecords: createTaskRecords(database),
    assetRecords,
    followRenamedPictures: createFollowRenamedPictures({ assetRecords, projectRepository, storyIndex, log }),
    worldStore,
    mentionStore,
    degradeMentionLedgerForChapterFile,
    noteGoneChapters: createGoneChaptersNotice({ ...storyIndexNeeds, mentionStore }),
    forgetChapter: createForgetChapter({ database, worldStore, mentionStore, channels, projectRepository }),
    storyIndex,
    indexWatchers,
    preferencesFile,
    modelSettings,
    models,
    imageParts,
    modelGateway,
    commandLineTextDriver,
    textAgent,
    keyProbes: createKeyProbes({ readModelConfig, toolEvents, log }),
    usage: createUsage({ database, readModelConfig, readUserPreferences: preferencesFile.readUserPreferences, log }),
    craft,
    materials,
    craftDistillation: createCraftDistillation({
      ...storyIndexNeeds,
      craft,
      materials: materials.materialIndexer,
      // The same gateway as for materials, bound to the distillation's own way of asking.
      generateText: (request) => generateCraftDistill(modelGateway, request),
      notify: (event) => channels.push("craft:distill-progress", event),
    }),
    deconstruction: createDeconstruction({
      ...storyIndexNeeds,
      modelGateway,
      modelSettings,
      materials,
      craft,
      allowedPaths,
      channels,
      textThreads,
    }),
    craftReaders: {
      getCraftCard: craft.tessaryCraftCardRepository.getCraftCard,
      getCraftTerm: craft.tessaryCraftTermRepository.getCraftTerm,
      // Turns a missing row into null, so the readers of craft get one single value for "not
      // found".
      getMaterialRow: (materialId: string) => materials.materialIndexer.getMaterialRow(materialId) ?? null,
      lookupMaterialChunkSpans: materials.materialIndexer.lookupMaterialChunkSpans,
    },
    research,
    pictureReading,
    researchProxy: createResearchProxy({ home, research, log }),
    projectRepository,
  };
  // Last, since they work with all the others.
  const landChapter = createChapterLanding(services);
  // The handlers are made from the services alone. The dispatcher does not exist yet at that
  // moment, so they cannot receive it as an argument.
  const toolDispatcher = createToolDispatcher({ ...services, handlers: createToolHandlers(services) });
  const agyBridge = createAgyBridge({
    ...services,
    toolDispatcher,
    resolveModel: models.resolveModel,
    // The bridge and the agent host depend on each other: the host needs the bridge's lane, and
    // the bridge needs the host's runtime. The arrow function fetches the runtime when it is
    // wanted, so createAgyBridge must not call it while it is still building.
    agentRuntime: () => agentHost.getAgentRuntime(),
  });
  const { commandLineLane } = agyBridge;
  // Annotated for the same reason as the materials: the bridge above already mentions the host,
  // whose own value depends on the bridge.
  const agentHost: AgentHost = createAgentHost({ ...services, toolDispatcher, landChapter, commandLineLane });
  return {
    ...services,
    smokeMode,
    isOnlyInstance,
    toolDispatcher,
    landChapter,
    agyBridge,
    agentHost,
    projectLifecycle: createProjectLifecycle(services),
    // A function and not a window, so the window comes into being when a step of the start asks
    // for it. The name inside is the imported createWindow, not this property. The options come
    // first in the spread, so the channels, updates and preferences named here take precedence.
    createWindow: () =>
      createWindow({ ...options, channels, updates, preferences: preferencesFile.readUserPreferences }),
  };
}

import type {
  AgentMessageAnswer,
  AgentMessageRequest,
  AgentRunRefusal,
  NewSession,
  SkillRequest,
} from "../agent/agent-requests";
import type {
  AgentSession,
  BehaviorMode,
  ParticipationOptions,
  SessionListEntry,
  TruncationResult,
} from "../agent/agent-session";
import type { BgTaskRecord } from "../agent/background-task";
import type { ContinuationListEntry, NamedSkillResult, RestoredContinuation } from "../agent/continuations";
import type { ParticipationGear } from "../agent/participation";
import type { PermissionMode, ResolvedConfirmation } from "../agent/permissions";
import type { SkillListEntry, SkillPackageEntry } from "../agent/skill-lists";
import type { AgentStreamEvent } from "../agent/stream-events";
import type { AssetRecord, AssetUpdate, AssetUpsert } from "../asset-library/asset-requests";
import type { ImportedFont, UserPreferences } from "../configuration/user-preferences";
import type { ChangedFile, CommitRecord } from "../git-versioning/version-records";
import type { ImageRelayProgress } from "../model/conversation-images";
import type { GenerateTextPayload, TextGenerationResponse } from "../model/generation-request";
import type {
  EmbeddingResponse,
  GenerateEmbeddingPayload,
  GenerateImagePayload,
  ImageGenerationResponse,
  RerankPayload,
  RerankResponse,
} from "../model/image-embedding-rerank";
import type { ModelConfigSave, RedactedModelConfig } from "../model/model-configuration";
import type { TaskPresetResult, TaskPresetSummary } from "../model/task-model-slots";
import type { CreativeFieldKey } from "../project-document/creative-fields";
import type { AppliedPatches, FieldPatchSet } from "../project-document/field-patches";
import type { ProjectDocument } from "../project-document/project-document";
import type { FileImport, FolderEntry, ImageSaveRequest, SavedImage, SearchHit } from "../project-files/file-records";
import type {
  ChapterInput,
  ProjectDeletionAnswer,
  ProjectLifecycleAnswer,
  ProjectMetaInput,
  ProjectRegistrationInput,
  RegisteredProject,
  StoredProjectMeta,
  WriteResult,
} from "../project-lifecycle/project-requests";
import type { StorySyncAnswer, StorySyncRequest } from "../story-sync/story-sync-request";
import type { TaskRecord, TaskStatus, TaskUpsert } from "../task-records/task-requests";
import type { UsageClearReply, UsageOverview } from "../usage/usage-overview";
import { message, push, request } from "./member-kinds";
import {
  CRAFT_DISTILL_PROGRESS_CHANNEL,
  DECON_PROGRESS_CHANNEL,
  MATERIAL_CHANGED_CHANNEL,
  WORLD_CHANGED_CHANNEL,
} from "./push-channels";
import type { ToolEvent } from "./tool-events";
import type { UpdateCheckResult, UpdateEvent } from "./update-records";

/**
 * Everything that pages and main process say to each other: member of the desktop API, its channel, arguments and
 * reply. The pages' object, the main process's typed handlers and the test that the two agree come from this table.
 * `unknown` marks a record whose subject is not built yet.
 */
export const desktopMembers = {
  // Projects and their files
  pickProjectDirectory: request("project:pick-directory").as<() => string | null>(),
  createProjectDirectory:
    request("project:create-directory").as<(parentDir: string | undefined, name: string) => string>(),
  pickCoverImage: request("project:pick-cover-image").as<() => string | null>(),
  copyCoverImage: request("project:copy-cover-image").as<(src: string, projectDir: string) => string>(),
  importDocx: request("project:import-docx").as<(projectDir: string) => string | null>(),
  docxToHtml: request("project:docx-to-html").as<(fullPath: string) => string | null>(),
  docxToMarkdown: request("project:docx-to-markdown").as<(fullPath: string, projectDir: string) => string | null>(),
  saveProjectMeta: request("project:save-meta").as<(projectDir: string, meta: ProjectMetaInput) => WriteResult>(),
  ensureProjectDocument:
    request("project:ensure-document").as<(projectDir: string, meta: ProjectMetaInput) => WriteResult>(),
  syncProjectMeta: request("project:sync-meta").as<(projectDir: string, meta: ProjectMetaInput) => WriteResult>(),
  syncChaptersMeta:
    request("project:sync-chapters-meta").as<(projectDir: string, chapters: ChapterInput[]) => WriteResult>(),
  loadProjectMeta: request("project:load-meta").as<(projectDir: string) => StoredProjectMeta | null>(),
  loadProjectDocument: request("project:load-document").as<(projectDir: string) => ProjectDocument | null>(),
  readDirectory: request("project:read-directory").as<(projectDir: string, maxDepth?: number) => FolderEntry[]>(),
  deleteEntry: request("project:delete-entry").as<(fullPath: string) => boolean>(),
  renameEntry: request("project:rename-entry").as<(oldPath: string, newPath: string) => boolean>(),
  createEntry: request("project:create-entry").as<(fullPath: string, isDir: boolean) => boolean>(),
  readFile: request("project:read-file").as<(fullPath: string) => string | null>(),
  searchProject:
    request("project:search").as<(projectDir: string, query: string, maxResults?: number) => SearchHit[]>(),
  readFileBinary:
    request("project:read-file-binary").as<(fullPath: string) => { base64: string; mimeType: string } | null>(),
  writeFile: request("project:write-file").as<(fullPath: string, content: string) => boolean>(),
  wordCount: request("project:word-count").as<(projectDir: string) => number>(),
  pathExists: request("project:path-exists").as<(fullPath: string) => boolean>(),
  saveBase64Image:
    request("project:save-base64-image").as<(projectDir: string, input: ImageSaveRequest) => SavedImage>(),
  moveProjectFile:
    request("project:move-file").as<(projectDir: string, fromRelativePath: string, toRelativePath: string) => string>(),
  deleteProjectFile: request("project:delete-file").as<(projectDir: string, relativePath: string) => boolean>(),
  importFiles:
    request("project:import-files").as<
      (
        projectDir: string,
        targetRelDir: string | undefined,
        sourcePaths: string[],
        allowedExtensions?: string[],
      ) => string[] | FileImport
    >(),
  parseInboxDoc: request("project:parse-inbox-doc").as<(input: unknown) => unknown>(),
  resolveInboxAttachment: request("project:resolve-inbox-attachment").as<(input: unknown) => unknown>(),
  storeAttachmentDescription: request("project:store-attachment-description").as<(input: unknown) => unknown>(),
  watchProject: request("project:watch").as<(projectDir: string) => void>(),
  unwatchProject: request("project:unwatch").as<() => void>(),
  ensureProjectRegistration:
    request("project:ensure-registration").as<
      (input: ProjectRegistrationInput) => Pick<RegisteredProject, "projectId" | "name" | "type">
    >(),
  listRegisteredProjects: request("project:list-registered").as<() => RegisteredProject[]>(),
  touchProjectRegistration:
    request("project:touch-registration").as<
      (input: { localFingerprint: string; coverImage?: string | null }) => void
    >(),
  duplicateProject: request("project:duplicate").as<(projectPath: string, name: string) => ProjectLifecycleAnswer>(),
  renameProject: request("project:rename").as<(projectPath: string, name: string) => ProjectLifecycleAnswer>(),
  deleteProject: request("project:delete").as<(projectPath: string) => ProjectDeletionAnswer>(),

  // The window and the system around it
  minimize: message("window:minimize").as<() => void>(),
  maximize: message("window:maximize").as<() => void>(),
  close: message("window:close").as<() => void>(),
  isMaximized: request("window:is-maximized").as<() => boolean>(),
  showItemInFolder: message("shell:show-item-in-folder").as<(fullPath: string) => void>(),
  openPath: message("shell:open-path").as<(fullPath: string) => void>(),
  openExternal: message("shell:open-external").as<(url: string) => void>(),

  // Creative fields
  syncField: request("field:sync").as<(projectPath: string, field: CreativeFieldKey, data: unknown) => void>(),
  applyAgentFieldPatch:
    request("field:apply-agent-patch").as<(projectPath: string, fieldPatch: FieldPatchSet) => AppliedPatches>(),
  toggleFieldLock: request("field:toggle-lock").as<(projectPath: string, field: CreativeFieldKey) => void>(),

  // Versions
  gitIsRepo: request("git:is-repo").as<(dir: string) => boolean>(),
  gitInit: request("git:init").as<(dir: string) => { initialized: boolean }>(),
  gitLog: request("git:log").as<(dir: string, depth?: number) => CommitRecord[]>(),
  gitCommitDiff: request("git:commit-diff").as<(dir: string, oid: string) => ChangedFile[]>(),
  gitFileAtCommit: request("git:file-at-commit").as<(dir: string, oid: string, filepath: string) => string | null>(),
  gitCreateNode: request("git:create-node").as<(dir: string, message: string, tag?: string) => { oid: string }>(),
  gitListBranches: request("git:list-branches").as<(dir: string) => string[]>(),
  gitCurrentBranch: request("git:current-branch").as<(dir: string) => string>(),
  gitCreateBranch: request("git:create-branch").as<(dir: string, name: string, fromOid: string) => void>(),
  gitCheckoutBranch: request("git:checkout-branch").as<(dir: string, name: string) => void>(),
  gitRestoreVersion:
    request("git:restore-version").as<(dir: string, oid: string, message: string) => { oid: string }>(),
  gitStatusCount: request("git:status-count").as<(dir: string) => number>(),

  // Settings
  loadModelConfig: request("config:load-model").as<() => RedactedModelConfig>(),
  saveModelConfig: request("config:save-model").as<(config: ModelConfigSave) => void>(),
  isKeyEncryptionAvailable: request("config:is-key-encryption-available").as<() => boolean>(),
  loadUserPreferences: request("config:load-user-preferences").as<() => UserPreferences>(),
  saveUserPreferences: request("config:save-user-preferences").as<(config: Partial<UserPreferences>) => void>(),
  listImportedFonts: request("config:list-imported-fonts").as<() => ImportedFont[]>(),
  importFonts: request("config:import-fonts").as<() => ImportedFont[]>(),
  importWallpaper: request("config:import-wallpaper").as<() => { url: string } | null>(),
  clearWallpaper: request("config:clear-wallpaper").as<() => void>(),
  listTaskPresets: request("taskPresets:list").as<() => TaskPresetSummary[]>(),
  saveTaskPreset: request("taskPresets:save").as<(input: { name: string }) => TaskPresetResult>(),
  applyTaskPreset: request("taskPresets:apply").as<(input: { name: string }) => TaskPresetResult>(),
  deleteTaskPreset: request("taskPresets:delete").as<(input: { name: string }) => TaskPresetResult>(),

  // Models and what they cost
  listRemoteModels: request("model:list-remote-models").as<(request: unknown) => unknown>(),
  listCliModels: request("model:list-cli-models").as<(request: unknown) => unknown>(),
  cliProbeStatus: request("model:cli-probe-status").as<() => unknown>(),
  cliProbeRun: request("model:cli-probe-run").as<(input: unknown) => unknown>(),
  generateText: request("model:generate-text").as<(payload: GenerateTextPayload) => TextGenerationResponse>(),
  generateImage: request("model:generate-image").as<(payload: GenerateImagePayload) => ImageGenerationResponse>(),
  generateEmbedding: request("model:generate-embedding").as<(payload: GenerateEmbeddingPayload) => EmbeddingResponse>(),
  rerank: request("model:rerank").as<(payload: RerankPayload) => RerankResponse>(),
  usageOverview: request("usage:overview").as<() => UsageOverview>(),
  usageClear: request("usage:clear").as<() => UsageClearReply>(),

  // Agent sessions
  createAgentSession: request("agent:create-session").as<(input: NewSession) => AgentSession>(),
  getAgentSession: request("agent:get-session").as<(id: string, projectPath: string) => AgentSession | null>(),
  setAgentSessionMode:
    request("agent:set-session-mode").as<
      (sessionId: string, projectPath: string, mode: PermissionMode) => { ok: boolean }
    >(),
  setAgentSessionBehaviorMode: request("agent:set-session-behavior-mode").as<
    (sessionId: string, projectPath: string, behaviorMode: BehaviorMode) => { ok: boolean }
  >(),
  setAgentSessionParticipationGear: request("agent:set-session-participation-gear").as<
    (sessionId: string, projectPath: string, gear: ParticipationGear, options?: ParticipationOptions) => { ok: boolean }
  >(),
  listAgentSessions:
    request("agent:list-sessions").as<
      (projectPath: string, opts?: { includeAllRoles?: boolean }) => { sessions: SessionListEntry[] }
    >(),
  listAgentBgTasks: request("agent:bg-tasks").as<(projectPath?: string) => { tasks: BgTaskRecord[] }>(),
  deleteAgentSession: request("agent:delete-session").as<(id: string, projectPath: string) => boolean>(),
  truncateAgentSession:
    request("agent:truncate-session").as<(sessionId: string, messageId: string) => TruncationResult>(),
  streamAgentMessage: request("agent:stream-message").as<(input: AgentMessageRequest) => AgentMessageAnswer>(),
  resolveAgentConfirmation:
    request("agent:resolve-confirmation").as<
      (sessionId: string, callId: string, approved: boolean) => ResolvedConfirmation
    >(),
  listAgentSkills: request("agent:list-skills").as<(projectPath: string) => SkillListEntry[]>(),
  executeAgentSkill:
    request("agent:execute-skill").as<
      (sessionId: string, skillName: string, request?: SkillRequest) => NamedSkillResult | AgentRunRefusal
    >(),
  listAgentContinuations: request("agent:list-continuations").as<(sessionId: string) => ContinuationListEntry[]>(),
  restoreAgentContinuation:
    request("agent:restore-continuation").as<(sessionId: string, continuationId: string) => RestoredContinuation>(),
  abortAgentRun: request("agent:abort-run").as<(sessionId: string) => boolean>(),
  compactAgentSession: request("agent:compact-session").as<(sessionId: string) => boolean>(),
  listSkillPackages: request("agent:list-skill-packages").as<(projectPath: string) => SkillPackageEntry[]>(),
  setPackageEnabled:
    request("agent:set-package-enabled").as<(packageName: string, enabled: boolean) => { ok: boolean }>(),
  setSkillEnabled:
    request("agent:set-skill-enabled").as<
      (packageName: string, skillName: string, enabled: boolean) => { ok: boolean }
    >(),

  // The command-line agent
  agyBridgeStatus: request("agy-bridge:status").as<() => unknown>(),
  agyBridgeSetConsent: request("agy-bridge:consent").as<(input: unknown) => unknown>(),
  agyBridgeRevoke: request("agy-bridge:revoke").as<() => unknown>(),
  agyTextAgentStatus: request("agy-text-agent:status").as<() => unknown>(),
  agyTextAgentEnable: request("agy-text-agent:enable").as<() => unknown>(),
  agyTextAgentDisable: request("agy-text-agent:disable").as<() => unknown>(),

  // Indexes and the chapter chain
  rebuildCraftKb: request("tessary:rebuild-craft-kb").as<() => unknown>(),
  getIndexStatus: request("tessary:index-status").as<(input: unknown) => unknown>(),
  rebuildStoryIndex: request("tessary:rebuild-story-index").as<(input: unknown) => unknown>(),
  runChapterChain: request("tessary:run-chapter-chain").as<(input: unknown) => unknown>(),
  resumeChapterChain: request("tessary:resume-chapter-chain").as<(input: unknown) => unknown>(),
  chapterDerivationStatus: request("tessary:chapter-derivation-status").as<(input: unknown) => unknown>(),
  reExtractChapter: request("tessary:re-extract-chapter").as<(input: unknown) => unknown>(),
  compileRevisionIntent: request("tessary:compile-revision-intent").as<(input: unknown) => unknown>(),
  acceptSettingMdPatch: request("tessary:accept-setting-md").as<(input: unknown) => unknown>(),

  // Prose lint
  lintScanFull: request("lint:scan-full").as<(input: unknown) => unknown>(),
  lintClassify: request("lint:classify").as<(input: unknown) => unknown>(),
  lintApplyFix: request("lint:apply-fix").as<(input: unknown) => unknown>(),
  lintModelProbe: request("lint:model-probe").as<() => unknown>(),

  // World state
  worldOverview: request("world:overview").as<(input: unknown) => unknown>(),
  worldSliceDetail: request("world:slice-detail").as<(input: unknown) => unknown>(),
  worldSubjectDetail: request("world:subject-detail").as<(input: unknown) => unknown>(),

  // Materials
  listMaterials: request("materials:list").as<(input: unknown) => unknown>(),
  getMaterial: request("materials:get").as<(input: unknown) => unknown>(),
  deleteMaterial: request("materials:delete").as<(input: unknown) => unknown>(),
  reingestMaterial: request("materials:reingest").as<(input: unknown) => unknown>(),
  importMaterials: request("materials:import").as<(input: unknown) => unknown>(),
  updateMaterialProvenance: request("materials:update-provenance").as<(input: unknown) => unknown>(),
  updateMaterialName: request("materials:update-name").as<(input: unknown) => unknown>(),
  importOnlineMaterial: request("materials:import-online").as<(input: unknown) => unknown>(),
  searchOnlineSources: request("materials:search-online").as<(input: unknown) => unknown>(),

  // Craft cards
  craftDistillRun: request("craft:distill-run").as<(input: unknown) => unknown>(),
  craftDistillStatus: request("craft:distill-status").as<(input: unknown) => unknown>(),
  craftCardList: request("craft:card-list").as<(input: unknown) => unknown>(),
  craftCardGet: request("craft:card-get").as<(input: unknown) => unknown>(),
  craftCardPatch: request("craft:card-patch").as<(input: unknown) => unknown>(),
  craftCardReview: request("craft:card-review").as<(input: unknown) => unknown>(),
  craftMergeReviewList: request("craft:merge-review-list").as<(input: unknown) => unknown>(),
  craftMergeReviewResolve: request("craft:merge-review-resolve").as<(input: unknown) => unknown>(),
  craftTermList: request("craft:term-list").as<(input: unknown) => unknown>(),
  craftTermApprove: request("craft:term-approve").as<(input: unknown) => unknown>(),
  craftTermMerge: request("craft:term-merge").as<(input: unknown) => unknown>(),

  // Deconstruction of books
  deconCreate: request("decon:create").as<(input: unknown) => unknown>(),
  deconStart: request("decon:start").as<(input: unknown) => unknown>(),
  deconPause: request("decon:pause").as<(input: unknown) => unknown>(),
  deconCancel: request("decon:cancel").as<(input: unknown) => unknown>(),
  deconDelete: request("decon:delete").as<(input: unknown) => unknown>(),
  deconGet: request("decon:get").as<(input: unknown) => unknown>(),
  deconList: request("decon:list").as<(input: unknown) => unknown>(),
  deconApproveReview: request("decon:approve-review").as<(input: unknown) => unknown>(),
  deconProducts: request("decon:products").as<(input: unknown) => unknown>(),
  deconReports: request("decon:reports").as<(input: unknown) => unknown>(),
  deconExportStyle: request("decon:export-style").as<(input: unknown) => unknown>(),
  deconConfirmRerun: request("decon:confirm-rerun").as<(input: unknown) => unknown>(),

  // Research, author profile, story sync
  loadResearchConfig: request("research:load-config").as<() => unknown>(),
  saveResearchConfig: request("research:save-config").as<(config: unknown) => unknown>(),
  probeResearchDocParser: request("research:probe-doc-parser").as<() => unknown>(),
  canaryProbeVision: request("research:canary-vision").as<(ref: unknown) => unknown>(),
  applyAuthorProfileNote: request("author-profile:apply").as<(input: unknown) => unknown>(),
  runStorySync: request("storySync:run").as<(payload: StorySyncRequest) => StorySyncAnswer>(),

  // Tasks and image assets
  listTasks: request("task:list").as<(projectId: string, limit?: number) => TaskRecord[]>(),
  upsertTask: request("task:upsert").as<(input: TaskUpsert) => void>(),
  updateTaskStatus:
    request("task:update-status").as<(taskId: string, status: TaskStatus, errorMessage?: string) => void>(),
  deleteTask: request("task:delete").as<(taskId: string) => void>(),
  listAssets: request("asset:list").as<(projectId: string) => AssetRecord[]>(),
  upsertAsset: request("asset:upsert").as<(input: AssetUpsert) => void>(),
  updateAsset:
    request("asset:update").as<(projectId: string, assetId: string, fields: AssetUpdate["fields"]) => void>(),
  deleteAsset: request("asset:delete").as<(projectId: string, assetId: string) => void>(),
  importAssets: request("asset:import-files").as<(projectDir: string, projectId: string) => string[]>(),

  // The application itself
  openLogsDir: request("log:open-dir").as<() => string>(),
  writeLog:
    request("log:write").as<(payload: { level: string; message: string; meta?: Record<string, unknown> }) => void>(),
  getAppVersion: request("app:get-version").as<() => string>(),
  confirmClose: message("app:close-confirmed").as<() => void>(),
  checkForUpdate: request("update:check").as<() => UpdateCheckResult>(),
  downloadUpdate: request("update:download").as<() => void>(),
  installUpdate: request("update:install").as<() => void>(),

  // What the main process tells the pages
  onWorldChanged: push(WORLD_CHANGED_CHANNEL).as<unknown>(),
  onMaterialChanged: push(MATERIAL_CHANGED_CHANNEL).as<unknown>(),
  onCraftDistillProgress: push(CRAFT_DISTILL_PROGRESS_CHANNEL).as<unknown>(),
  onDeconProgress: push(DECON_PROGRESS_CHANNEL).as<unknown>(),
  onUpdateEvent: push("update:event").as<UpdateEvent>(),
  onToolEvent: push("tool:event").as<ToolEvent>(),
  onAgentStreamEvent: push("agent:stream-event").as<AgentStreamEvent>(),
  onImageRelayProgress: push("image-relay-progress").as<ImageRelayProgress>(),
  onBeforeClose: push("app:before-close").as<void>(),
};

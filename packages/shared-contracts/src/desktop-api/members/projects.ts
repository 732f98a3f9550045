import type { DiskChapter } from "../../chapter-files/disk-chapter";
import type {
  AttachmentDescriptionAnswer,
  AttachmentDescriptionRequest,
  InboxAttachmentAnswer,
  InboxDocumentAnswer,
  InboxFileRequest,
} from "../../knowledge/materials/inbox-attachment";
import type { ProjectDocument } from "../../project-document/project-document";
import type {
  FileImport,
  FolderEntry,
  ImageSaveRequest,
  SavedImage,
  SearchHit,
  UnsavedText,
} from "../../project-files/file-records";
import type {
  ChapterInput,
  ProjectDeletionAnswer,
  ProjectLifecycleAnswer,
  ProjectMetaInput,
  ProjectRegistrationInput,
  RegisteredProject,
  StoredChapterList,
  StoredProjectMeta,
  WriteResult,
} from "../../project-lifecycle/project-requests";
import { request } from "../member-kinds";

/** Projects and their files. */
export const projectsMembers = {
  pickProjectDirectory: request("project:pick-directory").as<() => string | null>(),
  /** The folder of the project that a picked one belongs to; null for a folder that holds several projects. */
  findProjectFolder: request("project:find-folder").as<(folder: string) => string | null>(),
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
  /**
   * The chapters of a long document, which takes a while to arrive, ahead of it. Null where the document itself is there as
   * soon.
   */
  loadStoredChapters: request("project:load-stored-chapters").as<(projectDir: string) => StoredChapterList | null>(),
  /** What the author planned here last, where another program has since put a plan without it in its place, or none. Only once. */
  takeReplacedPlan: request("project:take-replaced-plan").as<(projectDir: string) => ProjectDocument | null>(),
  /**
   * The files, from the project folder on, that another program has deleted or filled with another text since the last start,
   * and whose history did not know what was saved here last. By now it does. Only once.
   */
  takeReplacedTexts: request("project:take-replaced-texts").as<(projectDir: string) => string[]>(),
  readDirectory: request("project:read-directory").as<(projectDir: string, maxDepth?: number) => FolderEntry[]>(),
  deleteEntry: request("project:delete-entry").as<(fullPath: string) => boolean>(),
  renameEntry: request("project:rename-entry").as<(oldPath: string, newPath: string) => boolean>(),
  createEntry: request("project:create-entry").as<(fullPath: string, isDir: boolean) => boolean>(),
  readFile: request("project:read-file").as<(fullPath: string) => string | null>(),
  searchProject:
    request("project:search").as<(projectDir: string, query: string, maxResults?: number) => SearchHit[]>(),
  readFileBinary:
    request("project:read-file-binary").as<(fullPath: string) => { base64: string; mimeType: string } | null>(),
  /**
   * With `expectedText`, a file that holds another text by now is left alone; a missing one counts as empty. It is the
   * SHA-256 of the text in hexadecimal: to send a whole book a second time would take as long as the first.
   */
  writeFile: request("project:write-file").as<(fullPath: string, content: string, expectedText?: string) => boolean>(),
  /**
   * Keeps what a file held before another program wrote over it. `isTyped`: the author's own words, which never came into
   * the file and are nowhere else.
   */
  keepFormerText: request("project:keep-former-text").as<(fullPath: string, text: string, isTyped?: boolean) => void>(),
  /**
   * Keeps a text beside its file, until another one or null takes its place. `path` leads from the project folder on.
   * `isUndisputed`: the author knows of nobody else who has changed the file.
   */
  keepUnsavedText:
    request("project:keep-unsaved-text").as<
      (projectDir: string, path: string, text: string | null, isUndisputed?: boolean) => void
    >(),
  listUnsavedTexts: request("project:list-unsaved-texts").as<(projectDir: string) => UnsavedText[]>(),
  /** What the chapters' files say of them, without their texts: all, or the one whose `contentFile` is given. */
  readChapters: request("project:read-chapters").as<(projectDir: string, contentFile?: string) => DiskChapter[]>(),
  /** Has chapters whose files another program has renamed keep all that is noted of them. Answers whether there were any. */
  followRenamedChapters: request("project:follow-renamed-chapters").as<(projectDir: string) => boolean>(),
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
  parseInboxDoc: request("project:parse-inbox-doc").as<(input: InboxFileRequest) => InboxDocumentAnswer>(),
  resolveInboxAttachment: request("project:resolve-inbox-attachment").as<
    (input: InboxFileRequest) => InboxAttachmentAnswer
  >(),
  storeAttachmentDescription: request("project:store-attachment-description").as<
    (input: AttachmentDescriptionRequest) => AttachmentDescriptionAnswer
  >(),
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
};

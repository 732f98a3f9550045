/*
 * Registers the handlers that answer page requests about project files, and joins them to the
 * modules that do the work on disk. Where a handler checks a path itself, it does so outside
 * `attempt`, so a refused path throws while a failed operation turns into a fallback value. The
 * import sources, the project entries and the known texts are made once at registration and shared
 * by later requests. Word counts, chapter reading and the following of renamed chapters all draw
 * on the same known texts. Searches and the decoding of long files go through the text threads.
 */
import { existsSync } from "node:fs";
import { extname } from "node:path";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { EncodedReply } from "@tessary/desktop-host";
import { mimeTypeFromExt } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { buildProjectPath } from "../../ground/path-safety/project-paths";
import { LONG_FILE_BYTES } from "../../ground/text-thread/shared-text";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import { findProjectRootFor } from "../local-history/find-project-root";
import type { LastTexts } from "../local-history/last-texts";
import { keepFormerText, keepSeenText } from "../local-history/local-history";
import { copyCoverImage } from "./cover-image";
import { type CreateFolderNeeds, createProjectFolder } from "./create-folder";
import { fileForPageJob } from "./file-for-page-job";
import { searchProjectFiles } from "./file-search";
import { findProjectFolder } from "./find-project-folder";
import { followRenamedChapters } from "./follow-renamed-chapters";
import { saveBase64Image } from "./image-save";
import { importFiles } from "./import-files";
import { createImportSources } from "./import-sources";
import { createProjectEntries, type ProjectEntriesNeeds } from "./project-entries";
import { readChapters } from "./read-chapters";
import { createKnownTexts } from "./text-facts";
import type { UnsavedTexts } from "./unsaved-texts";
import { countWords } from "./word-count";

export interface ProjectFileChannelsNeeds
  extends CreateFolderNeeds,
    Omit<ProjectEntriesNeeds, "allowedPaths" | "projectDocuments"> {
  /**
   * One object serves both folder creation and the project entries, so it must satisfy both. The
   * two parents may type it differently, which is why it is left out of the second one above and
   * joined here.
   */
  projectDocuments: ProjectEntriesNeeds["projectDocuments"] & CreateFolderNeeds["projectDocuments"];
  toolEvents: Pick<ToolEvents, "notifyUI">;
  arrivingFiles: Pick<ArrivingFiles, "readWhole">;
  unsavedTexts: Pick<UnsavedTexts, "keep" | "list">;
  lastTexts: Pick<LastTexts, "forget" | "takeReplaced">;
  textThreads: TextThreads;
  home: string;
}

/**
 * How pages reach the files of projects. A path outside the allowed folders rejects the request; what the file system
 * refuses afterwards is mostly answered with false or null, and the log says why.
 */
export function registerProjectFileIpc(channels: DesktopChannels, needs: ProjectFileChannelsNeeds): void {
  const { allowedPaths, toolEvents, arrivingFiles, unsavedTexts, textThreads, log } = needs;
  const entries = createProjectEntries(needs);
  const importSources = createImportSources(needs.home);
  const texts = createKnownTexts(textThreads);

  // Takes the path just for the log. `work` may throw at once or return a promise that rejects;
  // both end in `otherwise`, so use it where the page can do without knowing the cause.
  const attempt = async <Result>(path: string, otherwise: Result, work: () => Result | Promise<Result>) => {
    try {
      // The `await` matters: with a plain `return`, a rejected promise would leave the `try` block
      // before failing, and neither the log entry nor the fallback would happen.
      return await work();
    } catch (err) {
      log.warn({ path, err }, "project file operation failed");
      return otherwise;
    }
  };
  // Bound to a project first and given the path later, so that the import can call it for its
  // files without knowing the project.
  const announceIn = (projectPath: string) => (path: string) =>
    toolEvents.notifyUI({ type: "file:changed", projectPath, path });

  channels.answer("project:create-directory", (parentDir, name) => createProjectFolder(needs, parentDir, name));

  channels.answer("project:find-folder", (path) => {
    allowedPaths.assertSafePath(path);
    return findProjectFolder(needs, path);
  });

  channels.answer("project:copy-cover-image", (source, projectDir) => {
    allowedPaths.assertSafePath(source);
    allowedPaths.assertSafePath(projectDir);
    return copyCoverImage(source, projectDir);
  });

  channels.answer("project:import-files", async (projectDir, target, sources, allowedExtensions) => {
    allowedPaths.assertSafePath(projectDir);
    // An empty list, or something that is no list, counts as no restriction. The same value
    // decides the form of the answer below.
    const extensions = Array.isArray(allowedExtensions) && allowedExtensions.length > 0 ? allowedExtensions : undefined;
    const request = { projectDir, target, sources: Array.isArray(sources) ? sources : [], extensions };
    const result = await importFiles({ importSources, announce: announceIn(projectDir), log }, request);
    // Callers that name extensions get the whole result, the others just its `imported` part. With
    // [".md"] the page receives the full object, with [] the shorter answer.
    return extensions ? result : result.imported;
  });

  channels.answer("project:delete-entry", (path) => {
    allowedPaths.assertSafePath(path);
    return attempt(path, false, () => entries.deleteEntry(path));
  });

  channels.answer("project:rename-entry", (from, to) => {
    allowedPaths.assertSafePath(from);
    // Both ends are checked, since an allowed source says nothing about where the entry would
    // land.
    allowedPaths.assertSafePath(to);
    return attempt(from, false, () => entries.renameEntry(from, to));
  });

  channels.answer("project:create-entry", (path, isDir) => {
    allowedPaths.assertSafePath(path);
    return attempt(path, false, () => entries.createEntry(path, isDir));
  });

  channels.answer("project:read-file", (path) => {
    allowedPaths.assertSafePath(path);
    // A missing file is an ordinary answer and leaves no warning in the log. One that vanishes
    // after this check fails inside `attempt` instead, which also gives null but logs it.
    if (!existsSync(path)) return null;
    return attempt(path, null, async () => {
      const bytes = await arrivingFiles.readWhole(path);
      // The limit itself still counts as short: a file of exactly LONG_FILE_BYTES is decoded here,
      // one byte more goes to the job. The page's text then comes as an already encoded reply
      // instead of a string, so that decoding and encoding a long text don't hold up this thread.
      if (bytes.length <= LONG_FILE_BYTES) return decodeFileToUtf8(bytes);
      return EncodedReply.ofText(await textThreads.run(fileForPageJob, bytes));
    });
  });

  channels.answer("project:read-file-binary", (path) => {
    allowedPaths.assertSafePath(path);
    const mimeType = mimeTypeFromExt(extname(path));
    // The type comes from the extension alone, so a file with an unknown one gives null even if it
    // exists.
    if (!mimeType || !existsSync(path)) return null;
    return attempt(path, null, () => ({ base64: readRegularFileSync(path).toString("base64"), mimeType }));
  });

  channels.answer("project:search", async (projectDir, query, maxResults) => {
    allowedPaths.assertSafePath(projectDir);
    // NaN, infinite values and anything that is not a number become undefined, which lets the
    // search use its default of 50. Zero and negative numbers pass through unchanged.
    const most = Number.isFinite(maxResults) ? maxResults : undefined;
    // Not wrapped in `attempt`: a bad query or a timeout reaches the page as an error with its
    // message, not as an empty list.
    const { results } = await searchProjectFiles(textThreads, { projectDir, query, maxResults: most });
    return results;
  });

  channels.answer("project:write-file", (path, content, expectedText) => {
    allowedPaths.assertSafePath(path);
    return attempt(path, false, () => entries.writeFile(path, content, expectedText));
  });

  channels.answer("project:keep-former-text", (path, text, isTyped) => {
    allowedPaths.assertSafePath(path);
    const projectRoot = findProjectRootFor(path);
    // A file that belongs to no project has no history to keep its text in, so nothing happens.
    if (!projectRoot) return;
    // The text is handed over as a function, so its bytes are made when `keepFormerText` asks for
    // them.
    if (isTyped) keepFormerText(projectRoot, path, () => Buffer.from(String(text)));
    else keepSeenText(projectRoot, path, String(text));
  });

  channels.answer("project:keep-unsaved-text", (projectDir, path, text, isUndisputed) => {
    allowedPaths.assertSafePath(projectDir);
    unsavedTexts.keep(projectDir, path, text, isUndisputed);
  });

  channels.answer("project:list-unsaved-texts", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    return unsavedTexts.list(projectDir);
  });

  channels.answer("project:take-replaced-texts", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    return needs.lastTexts.takeReplaced(projectDir);
  });

  channels.answer("project:path-exists", (path) => {
    allowedPaths.assertSafePath(path);
    return existsSync(path);
  });

  channels.answer("project:save-base64-image", (projectDir, request) => {
    allowedPaths.assertSafePath(projectDir);
    const image = saveBase64Image(projectDir, request);
    // Reading `notify` is fine here because saving has already thrown for a request that is no
    // record. The announced path gets a leading slash, which `relativePath` lacks.
    if (request.notify) announceIn(projectDir)(`/${image.relativePath}`);
    return image;
  });

  channels.answer("project:move-file", (projectDir, from, to) => {
    allowedPaths.assertSafePath(projectDir);
    // Unlike a rename, a move that throws rejects the request.
    return entries.moveProjectFile(projectDir, from, to);
  });

  channels.answer("project:delete-file", (projectDir, relativePath) => {
    allowedPaths.assertSafePath(projectDir);
    // Built before `attempt`, so an error from here rejects the request instead of becoming false.
    const path = buildProjectPath(projectDir, relativePath);
    return attempt(path, false, () => entries.deleteProjectFile(projectDir, path));
  });

  channels.answer("project:word-count", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    return countWords(texts, projectDir);
  });

  channels.answer("project:read-chapters", (projectDir, contentFile) => {
    allowedPaths.assertSafePath(projectDir);
    return readChapters(texts, projectDir, contentFile);
  });

  channels.answer("project:follow-renamed-chapters", (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    // False can mean that no chapter was renamed or that the work failed; the log tells the two
    // apart.
    return attempt(projectDir, false, () => followRenamedChapters(needs.projectDocuments, texts, projectDir));
  });
}

import { isUtf8 } from "node:buffer";
import { type Dirent, statSync } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import {
  compareCodeUnits,
  episodeIdsByChapter,
  leadingFrontmatterBlock,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject, isSafePath } from "../../ground/path-safety/containment";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import { MOST_OUTPUT_CHARACTERS } from "../../workspace/tool-calls/tool-replies";
import type { WorldStore } from "../world-state/world-store";
import { CHAPTERS_DIR } from "./write-chapter";

/** Of a long novel only the beginning of each file is read. */
const HEAD_BYTES = 4096;
/** A long work has more files than the system lets one process hold open. */
const FILES_AT_ONCE = 64;

export interface ChapterCatalogueNeeds {
  projectRepository: Pick<ProjectRepository, "getProject">;
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows" | "listSynopses">;
  log: Logger;
}

/** What the ledgers know of a chapter. */
interface Enrichment {
  storyTimeWindow: string | null;
  synopsis?: string;
}

/** One line a chapter, in the order of the book; nothing when the project has no folder for them. */
export async function listChapters(needs: ChapterCatalogueNeeds, projectDir: string): Promise<string[] | undefined> {
  const folder = join(projectDir, CHAPTERS_DIR);
  assertWithinProject(projectDir, folder);
  const entries = await entriesOf(folder);
  if (!entries) return undefined;
  const names = entries
    .filter((entry) => entry.name.endsWith(".md") && (entry.isFile() || isLinkToText(projectDir, folder, entry)))
    .map(({ name }) => name);
  const document = await readDocument(needs, projectDir);
  const placeOf = placesOfFiles(document);
  names.sort((one, other) => placeOf(one) - placeOf(other) || compareCodeUnits(one, other));
  const enrichment = loadChapterListEnrichment(needs, projectDir, document);
  const firstLines = await readAll(names, (name) => readFirstLine(join(folder, name), name));
  const chapters = names.map((name, at) => ({
    name,
    firstLine: firstLines[at] ?? name,
    known: enrichment.get(withoutMd(name)),
  }));
  return withinBounds(chapters);
}

interface ListedChapter {
  name: string;
  firstLine: string;
  known: Enrichment | undefined;
}

/** Lines get shorter from the first chapter on until all of them fit; none is left out. */
function withinBounds(chapters: readonly ListedChapter[]): string[] {
  const lines = chapters.map(({ name, firstLine, known }) => composeChapterCatalogLine(name, firstLine, known));
  let length = lines.reduce((sum, line) => sum + line.length + 1, -1);
  const shorten = (shorter: (chapter: ListedChapter) => string) => {
    for (const [at, chapter] of chapters.entries()) {
      if (length <= MOST_OUTPUT_CHARACTERS) return;
      const line = shorter(chapter);
      length += line.length - (lines[at]?.length ?? 0);
      lines[at] = line;
    }
  };
  shorten(({ name, firstLine, known }) =>
    composeChapterCatalogLine(name, firstLine, known && { storyTimeWindow: known.storyTimeWindow }),
  );
  shorten(({ name }) => name);
  return lines;
}

function composeChapterCatalogLine(fileName: string, firstLine: string, known?: Enrichment): string {
  const base = `${fileName}: ${firstLine}`;
  if (!known) return base;
  const { storyTimeWindow, synopsis } = known;
  const placed = storyTimeWindow === null ? base : `${base}（storyTime ${storyTimeWindow}）`;
  if (synopsis === undefined) return placed;
  return storyTimeWindow === null ? `${placed} — ${synopsis}` : `${placed}— ${synopsis}`;
}

function formatStoryTimeWindow(start: number | null, end: number | null): string | null {
  const known = [start, end].filter((time) => time !== null && Number.isFinite(time));
  return known.length === 0 ? null : [...new Set(known)].join("-");
}

/** Null when it cannot be read: the list does without. */
async function readDocument(
  { projectDocuments, log }: ChapterCatalogueNeeds,
  projectDir: string,
): Promise<ProjectDocument | null> {
  try {
    await projectDocuments.readAhead(projectDir);
    return projectDocuments.loadProject(projectDir);
  } catch (err) {
    log.warn({ err, projectDir }, "chapter_list: project document not read, chapters listed by their file names");
    return null;
  }
}

/** "第100章" comes before "第99章" by its name. Files that the book does not know yet come last. */
function placesOfFiles(document: ProjectDocument | null): (fileName: string) => number {
  const places = new Map(
    // Where several chapters claim a file, the first one has it.
    document?.novel?.chapters
      .toReversed()
      .map(({ sort_order, sections }) => [stemOfContentFile(sections[0]?.content_file ?? ""), sort_order]),
  );
  return (fileName) => places.get(withoutMd(fileName)) ?? Number.MAX_SAFE_INTEGER;
}

/** By the name of the chapter's file, without its extension. Empty when the ledgers cannot be read: the list does without. */
function loadChapterListEnrichment(
  { projectRepository, worldStore, log }: ChapterCatalogueNeeds,
  projectDir: string,
  document: ProjectDocument | null,
): Map<string, Enrichment> {
  const chapters = new Map<string, Enrichment>();
  try {
    const projectId = registeredProjectId(projectRepository, projectDir);
    if (projectId === undefined) return chapters;
    const windows = new Map(
      worldStore
        .listEpisodeStoryTimeWindows(projectId)
        .map(({ episodeId, storyTimeStart, storyTimeEnd }) => [
          episodeId,
          formatStoryTimeWindow(storyTimeStart, storyTimeEnd),
        ]),
    );
    const synopses = worldStore.listSynopses(projectId);
    if (!document) return chapters;

    for (const [stem, episodeId] of episodesOfFiles(document)) {
      const synopsis = synopses.get(episodeId);
      if (chapters.has(stem) || (!windows.has(episodeId) && synopsis === undefined)) continue;
      chapters.set(stem, { storyTimeWindow: windows.get(episodeId) ?? null, synopsis });
    }
    return chapters;
  } catch (err) {
    log.warn({ err, projectDir }, "chapter_list: enrichment failed, falling back to plain lines");
    return new Map();
  }
}

function episodesOfFiles(document: ProjectDocument): [stem: string, episodeId: string][] {
  const episodeOf = episodeIdsByChapter(document);
  return (document.novel?.chapters ?? []).flatMap(({ id, sections }) => {
    const stem = stemOfContentFile(sections[0]?.content_file ?? "");
    const episodeId = episodeOf.get(id);
    return episodeId === undefined || stem === "" ? [] : [[stem, episodeId]];
  });
}

const stemOfContentFile = (contentFile: string) => withoutMd(contentFile.split(/[\\/]/).at(-1) ?? "");

const withoutMd = (name: string) => name.replace(/\.md$/, "");

async function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** Not one out of the project, which would hand somebody else's text to the model, nor one to a pipe, which never ends. */
function isLinkToText(projectDir: string, folder: string, entry: Dirent): boolean {
  const path = join(folder, entry.name);
  if (!entry.isSymbolicLink() || !isSafePath(projectDir, path)) return false;
  return statSync(path, { throwIfNoEntry: false })?.isFile() === true;
}

async function readAll<Item, Result>(items: readonly Item[], read: (item: Item) => Promise<Result>): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  const readWaiting = async () => {
    for (const [at, item] of waiting) results[at] = await read(item);
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, readWaiting));
  return results;
}

/** The file's name when it begins with an empty line. What stands above the text for the system is passed over. */
async function readFirstLine(file: string, name: string): Promise<string> {
  const { text: head, isWhole } = await readHead(file);
  const isCutOff = !isWhole && head.startsWith("---\n") && leadingFrontmatterBlock(head) === undefined;
  const text = isCutOff ? decodeFileToUtf8(await readRegularFile(file)) : head;
  const frontMatter = leadingFrontmatterBlock(text);
  const [beginning = ""] = text.split("\n", 1);
  const firstLine = frontMatter === undefined ? beginning : /^.*\S.*$/m.exec(text.slice(frontMatter.length))?.[0];
  return (firstLine || name).replace(/^#+\s*/, "");
}

async function readHead(path: string): Promise<{ text: string; isWhole: boolean }> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const bytes = buffer.subarray(0, bytesRead);
    const isWhole = bytesRead < HEAD_BYTES;
    // The cut may tear a character, and its remains would make the text pass for another encoding.
    const untorn = isWhole ? bytes : [0, 1, 2, 3].map((torn) => bytes.subarray(0, HEAD_BYTES - torn)).find(isUtf8);
    return { text: decodeFileToUtf8(untorn ?? bytes), isWhole };
  } finally {
    await file.close();
  }
}

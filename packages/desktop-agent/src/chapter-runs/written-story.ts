/*
 * Reads the story of a project folder: the plan and chapter list from the project document, and a
 * chapter's text from the file that the document names. Expected failures come back as an object
 * with `reason` or `problem`, so callers must test for that key before they use the result. A
 * chapter file is read through findChapterFile, which settles where the file really lies before it
 * is opened.
 */
import { constants } from "node:fs";
import { access, realpath } from "node:fs/promises";
import { resolve } from "node:path";
import {
  type Chapter,
  chaptersByEpisode,
  type EpisodeOutline,
  episodeOutlinesSchema,
  novelSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import { decodeFileToUtf8 } from "../files/decode-text";
import { isInside } from "../files/inside-folder";
import { readProjectDocument, type StoredProject } from "../files/project-document-reader";
import { readRegularFile } from "../files/read-regular-file";
import { logger } from "../runs/logger";

export interface WrittenStory {
  project: StoredProject;
  episodes: EpisodeOutline[];
  chapters: Chapter[];
  /** From episode to chapter. */
  chapterOf: ReadonlyMap<string, string>;
}

const PROBLEM_TEXTS = {
  missing: "project.yaml 不可读",
  unreadable: "project.yaml 不可读",
  "not YAML": "project.yaml 格式损坏",
  "not a mapping": "project.yaml 内容无效",
} as const;

/** The plan and the chapters as they are on disk now, or why they cannot be told. */
export async function readWrittenStory(projectPath: string): Promise<WrittenStory | { reason: string }> {
  const reading = await readProjectDocument(projectPath);
  if (!("project" in reading)) {
    const reason = PROBLEM_TEXTS[reading.problem];
    // The log gets the underlying error where the reading has one; the caller gets just the
    // general text.
    logger.warn({ projectPath, err: "error" in reading ? reading.error : reading.problem }, reason);
    return { reason };
  }
  const { project } = reading;
  // The two fields are checked apart, so a damaged novel still leaves the episodes usable, with an
  // empty chapter list.
  const episodes = validField(project, "episode_outlines", episodeOutlinesSchema) ?? [];
  const novel = validField(project, "novel", novelSchema);
  const chapterOf = chaptersByEpisode({ episode_outlines: episodes, novel });
  return { project, episodes, chapters: novel?.chapters ?? [], chapterOf };
}

/** One damaged entry makes the whole field count as absent. */
export function validField<Schema extends z.ZodType>(
  project: StoredProject,
  field: string,
  schema: Schema,
  warning = "project.yaml: invalid field counts as empty",
): z.output<Schema> | undefined {
  // An absent field is no damage and brings no warning. A null goes on to the schema.
  if (project[field] === undefined) return undefined;
  const { data, error } = schema.safeParse(project[field]);
  if (error) logger.warn({ field, issue: error.issues[0] }, warning);
  return data;
}

export type ChapterFileProblem = "outside" | "unreadable";

export async function readChapterFile(
  projectPath: string,
  contentFile: string,
): Promise<{ text: string } | { problem: ChapterFileProblem }> {
  const file = await findChapterFile(projectPath, contentFile);
  if ("problem" in file) return file;
  try {
    return { text: decodeFileToUtf8(await readRegularFile(file.path)) };
  } catch {
    return { problem: "unreadable" };
  }
}

/** Neither the name in the project document nor a link may lead out of the project folder. */
export async function findChapterFile(
  projectPath: string,
  contentFile: string,
): Promise<{ path: string } | { problem: ChapterFileProblem }> {
  // Dots in the name are resolved here: from /p/story, "chapters/../../x.md" becomes /p/x.md and
  // is refused before the disk is touched.
  const named = resolve(projectPath, contentFile);
  if (!isInside(projectPath, named)) return { problem: "outside" };
  try {
    // The folder is resolved too, because it may itself be reached through a link, and a real path
    // would then never lie inside it. A missing file makes realpath reject, which ends as
    // "unreadable".
    const [folder, path] = await Promise.all([realpath(projectPath), realpath(named)]);
    if (!isInside(folder, path)) return { problem: "outside" };
    await access(path, constants.R_OK);
    return { path };
  } catch {
    return { problem: "unreadable" };
  }
}

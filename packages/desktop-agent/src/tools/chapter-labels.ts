import { chapterLabels, episodeOutlinesSchema, novelSchema } from "@tessary/shared-contracts";
import type { StoredProject } from "../files/project-document-reader";
import { readProjectFor } from "./read-project";

const known = new WeakMap<StoredProject, ReadonlyMap<string, string>>();
const namedNovelSchema = novelSchema.pick({ chapters: true, episode_chapters: true });

/** What the chapters of the episodes are called, as "chapter_read" finds them. Empty where the project cannot be read. */
export async function readChapterLabels(projectPath: string): Promise<ReadonlyMap<string, string>> {
  const project = await readProjectFor("chapter labels", projectPath);
  if (!project) return new Map();
  const labels =
    known.get(project) ??
    chapterLabels({
      episode_outlines: episodeOutlinesSchema.safeParse(project.episode_outlines).data,
      novel: namedNovelSchema.safeParse(project.novel).data,
    });
  known.set(project, labels);
  return labels;
}

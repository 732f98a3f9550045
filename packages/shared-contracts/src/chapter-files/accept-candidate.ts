import type { Chapter, Section } from "../project-document/novel";
import type { ProjectDocument } from "../project-document/project-document";
import { countFromZero } from "../record-rules/field-rules";
import type { StoryDecision } from "../story-ledgers/story-decisions";
import type { ChapterCandidate } from "./chapter-acceptance";
import { chapterToWrite, withPair } from "./episode-chapters";

export interface CandidateLanding {
  project: ProjectDocument;
  chapterId: string;
  /** The episode that the candidate tells. */
  episodeId?: string;
  runId: string;
  candidate: ChapterCandidate;
  nowISO: string;
  storyDecisions?: readonly StoryDecision[];
}

/** The new document and the file that has to be written along with it. */
export interface LandedCandidate {
  updatedProject: ProjectDocument;
  /** Relative to the project folder. */
  mdPath: string;
  /** Prose alone: write it through `preserveChapterFrontmatter`. */
  mdContent: string;
  chapterMeta: Pick<
    Chapter,
    "title" | "summary" | "summary_source" | "word_count" | "status" | "last_run_id" | "generated_at"
  >;
}

/** Nothing when the chapter is not registered, has no file of its own or tells another episode. */
export function acceptChapterCandidateCore(landing: CandidateLanding): LandedCandidate | undefined {
  const { project, chapterId, episodeId, runId, candidate, nowISO, storyDecisions = [] } = landing;
  if (episodeId !== undefined && chapterToWrite(project, episodeId, chapterId).refusal) return undefined;
  const { novel } = project;
  const place = novel?.chapters.findIndex(({ id }) => id === chapterId) ?? -1;
  const chapter = novel?.chapters[place];
  const firstSection = chapter?.sections[0];
  if (!novel || !chapter || !firstSection) return undefined;

  const updatedChapter = writtenChapter(chapter, firstSection, candidate);
  updatedChapter.last_run_id = runId;
  updatedChapter.generated_at = nowISO;

  const updatedNovel = { ...novel, chapters: novel.chapters.with(place, updatedChapter) };
  if (episodeId !== undefined) {
    updatedNovel.episode_chapters = withPair(novel.episode_chapters, episodeId, chapterId);
  }
  // A run may land twice, and what the author has since made of its decision stays.
  const recorded = new Set(novel.story_decisions?.map(({ id }) => id));
  const newDecisions = storyDecisions.filter(({ id }) => !recorded.has(id));
  if (newDecisions.length > 0) {
    updatedNovel.story_decisions = [...(novel.story_decisions ?? []), ...newDecisions];
  }

  const { title, summary, summary_source, word_count, status, last_run_id, generated_at } = updatedChapter;
  return {
    updatedProject: { ...project, novel: updatedNovel },
    mdPath: firstSection.content_file,
    mdContent: candidate.content,
    chapterMeta: { title, summary, summary_source, word_count, status, last_run_id, generated_at },
  };
}

function writtenChapter(chapter: Chapter, firstSection: Section, candidate: ChapterCandidate): Chapter {
  const { title, summary, wordCount } = candidate;
  const written: Chapter = { ...chapter, status: "draft" };
  // Titles and counts come from a model's reply. An empty title or half a word would make the whole document invalid.
  if (title) written.title = title;
  if (summary !== undefined) {
    written.summary = summary;
    written.summary_source = "ai";
  } else if (chapter.summary_source === "ai") {
    // It tells of the former text.
    delete written.summary;
    delete written.summary_source;
  }
  if (countFromZero.safeParse(wordCount).success) {
    written.word_count = wordCount;
    written.sections = chapter.sections.with(0, { ...firstSection, word_count: wordCount });
  }
  return written;
}

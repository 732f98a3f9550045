import type { ProjectDocument } from "../project-document/project-document";

/** The chapter with all that is noted of it, under the new name of its file. Nothing for one that is not registered. */
export function withRenamedChapter(document: ProjectDocument, id: string, newId: string): ProjectDocument | undefined {
  const { novel } = document;
  if (!novel?.chapters.some((chapter) => chapter.id === id)) return undefined;
  const chapters = novel.chapters
    .filter((chapter) => chapter.id !== newId)
    .map((chapter) => {
      if (chapter.id !== id) return chapter;
      const [first, ...others] = chapter.sections;
      const sections = first ? [{ ...first, content_file: `chapters/${newId}.md` }, ...others] : [];
      // A chapter without a heading is called like its file.
      return { ...chapter, id: newId, title: chapter.title === id ? newId : chapter.title, sections };
    });
  const pairs = Object.entries(novel.episode_chapters ?? {});
  const episode_chapters = Object.fromEntries(pairs.map(([episode, told]) => [episode, told === id ? newId : told]));
  return { ...document, novel: { ...novel, chapters, episode_chapters } };
}

import type { ProjectDocument } from "../project-document/project-document";

/**
 * The chapters with all that is noted of them, under the new names of their files; `newIds` has them by the former ones.
 * Nothing when none of them is registered.
 */
export function withRenamedChapters(
  document: ProjectDocument,
  newIds: ReadonlyMap<string, string>,
): ProjectDocument | undefined {
  const { novel } = document;
  if (!novel?.chapters.some(({ id }) => newIds.has(id))) return undefined;
  const taken = new Set(newIds.values());
  const isReplaced = (id: string) => taken.has(id) && !newIds.has(id);
  const chapters = novel.chapters
    .filter(({ id }) => !isReplaced(id))
    .map((chapter) => {
      const newId = newIds.get(chapter.id);
      if (newId === undefined) return chapter;
      const [first, ...others] = chapter.sections;
      const sections = first ? [{ ...first, content_file: `chapters/${newId}.md` }, ...others] : [];
      // A chapter without a heading is called like its file.
      return { ...chapter, id: newId, title: chapter.title === chapter.id ? newId : chapter.title, sections };
    });
  const pairs = Object.entries(novel.episode_chapters ?? {}).filter(([, told]) => !isReplaced(told));
  const episode_chapters = Object.fromEntries(pairs.map(([episode, told]) => [episode, newIds.get(told) ?? told]));
  return { ...document, novel: { ...novel, chapters, episode_chapters } };
}

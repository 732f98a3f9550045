import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type ProjectDocument, renderSettingMdDoc } from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import { chapterHeading, chapterId, encodeFile, formOfChapterFile } from "./sample-project/chapter-files";
import { writeChapters } from "./sample-project/chapter-prose";
import { projectDocument } from "./sample-project/project-document";
import {
  type PlannedChapter,
  planStory,
  type StoryOptions,
  USUAL_CHARACTERS_PER_CHAPTER,
} from "./sample-project/story-plan";
import { settingDocuments } from "./sample-project/world-texts";

/**
 * Makes the folder of a novel as an author would have it after months of work: plan, cards, setting documents and
 * chapters that tell of the same people, places and things. The same options give the same bytes. From the second dozen
 * of chapters on, a few files have unusual headings or encodings.
 */
export function makeSampleProject({ folder, ...options }: StoryOptions & { folder: string }): ProjectDocument {
  const plan = planStory(options);
  mkdirSync(join(folder, "chapters"), { recursive: true });
  mkdirSync(join(folder, "settings"), { recursive: true });

  const lengths = new Map<PlannedChapter, number>();
  for (const { chapter, body } of writeChapters(plan, options.charactersPerChapter ?? USUAL_CHARACTERS_PER_CHAPTER)) {
    const text = `---\norder: ${chapter.index}\n---\n\n${chapterHeading(chapter)}\n\n${body}\n`;
    writeFileSync(join(folder, "chapters", `${chapterId(chapter)}.md`), encodeFile(text, formOfChapterFile(chapter)));
    lengths.set(chapter, body.replace(/\s/g, "").length);
  }
  for (const { id, type, tags, linked, title, text } of settingDocuments) {
    const frontMatter = { id, type, tags: [...tags], linked_entities: [...linked], source: "user" };
    writeFileSync(join(folder, "settings", `${id}.md`), renderSettingMdDoc(frontMatter, `# ${title}\n\n${text}\n`));
  }
  const document = projectDocument(plan, lengths);
  writeFileSync(join(folder, "project.yaml"), dump(document, { lineWidth: -1, noRefs: true }));
  return document;
}

/** The same project's document alone. Chapters of 4,000 characters have five scenes each. */
export function sampleDocument(options: StoryOptions): ProjectDocument {
  return projectDocument(planStory(options));
}

/** The same chapters as one text with their headings, as a novel is imported. */
export function sampleNovel(options: StoryOptions): string {
  const chapters = writeChapters(planStory(options), options.charactersPerChapter ?? USUAL_CHARACTERS_PER_CHAPTER);
  return [...chapters].map(({ chapter, body }) => `${chapterHeading(chapter)}\n\n${body}`).join("\n\n");
}

/*
 * Plays random sequences of edits on a model of a book and checks that episodes and chapter files
 * stay paired. The model holds the folder's files and the project document apart, and follow()
 * brings the document up to date with the folder. Between two such calls the document may lag
 * behind, which is the state that run() has to cope with. Each file remembers the episode it was
 * written for, and the expectations inside follow() and run() compare this with what the code
 * under test decides.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import type { Chapter } from "../project-document/novel";
import { type ProjectDocument, projectDocumentSchema } from "../project-document/project-document";
import { buildInsertChapterActions, newEpisodeId } from "../scene-graph/insert-chapter";
import { applyEpisodeActions } from "../story-planning/episode-outlines";
import { sortChapterOrderingEntries } from "./chapter-order";
import { chaptersByEpisode, chapterToWrite, inReadingOrder, withEpisodeChapters, withPair } from "./episode-chapters";
import { planAutoCreateChapter } from "./new-chapter-plan";
import { withRenamedChapters } from "./rename-chapter";

/** A file of the chapters folder. What was written by hand belongs to the first episode that takes it in. */
interface File {
  order: number | null;
  /**
   * Undefined for a text that no episode claims: one written by hand and not yet taken in, or a
   * former text that another has replaced.
   */
  writtenFor?: string;
}

const NOW = "2031-05-04T08:00:00.000Z";

/** A book as its author, the window and the main process work on it. */
class Book {
  /**
   * Keyed by the file's name without its ending, which is also the chapter's id.
   */
  files = new Map<string, File>();
  deleted: [string, File][] = [];
  document: ProjectDocument;
  /**
   * Goes into each name made by a rename or by hand, so that these never collide.
   */
  private count = 0;

  constructor(episodes: number, written: number, hasOrders: boolean) {
    this.document = projectDocumentSchema.parse({
      meta: { id: "p", name: "长夜", type: "novel", version: 1, created_at: NOW, updated_at: NOW },
      storyboard: { shots: [] },
      episode_outlines: Array.from({ length: episodes }, (_, index) => ({ id: `ep-${index + 1}`, index, title: "章" })),
    });
    for (let at = 0; at < Math.min(written, episodes); at++) {
      this.files.set(`第${at + 1}章`, { order: hasOrders ? at : null, writtenFor: `ep-${at + 1}` });
    }
    // The document has to know the first files before any step runs.
    this.follow();
  }

  /** The window derives its list from the folder and sends it to the document. */
  follow(): void {
    const entries = [...this.files].map(([id, { order }]) => ({ id, fileName: `${id}.md`, explicitOrder: order }));
    const inFolder = sortChapterOrderingEntries(entries).map((entry, sort_order) => ({ ...entry, sort_order }));
    const { episode_outlines, novel } = this.document;
    // Pairing comes first, on the folder's plain order, because the reading order depends on which
    // episode each chapter tells. The pairs known so far travel along in the novel.
    const seen = withEpisodeChapters({ episode_outlines, novel: { ...novel, chapters: inFolder } });
    const placed = inReadingOrder(inFolder, seen);
    const chapters = placed.map(
      ({ chapter: { id }, place }): Chapter => ({ id, title: id, sort_order: place, sections: [] }),
    );
    this.document = withEpisodeChapters({ ...this.document, novel: { ...novel, chapters } });

    // Giving the chapters their new places must not change which episode any of them tells.
    expect(chaptersByEpisode(this.document)).toEqual(chaptersByEpisode(seen));
    expect(placed.map(({ place }) => place)).toEqual(placed.map(({ place }) => place).sort((a, b) => a - b));
    const told = placed.filter(({ episodeId }) => episodeId !== undefined);
    for (const { chapter, episodeId, place } of told) {
      const file = this.files.get(chapter.id);
      // A text written by hand gets its owner here, when an episode first takes it in; from then
      // on the check below holds it to that episode.
      if (file && file.writtenFor === undefined) this.isToldBy(file, episodeId);
      expect(file?.writtenFor).toBe(episodeId);
      expect(place).toBe(episode_outlines?.find(({ id }) => id === episodeId)?.index);
    }
  }

  /** What the episode was told by before is now a former text of it, and nobody's. */
  private isToldBy(file: File, episodeId: string | undefined): void {
    // Deleted files count too: one that is brought back later must not claim an episode that has a
    // newer text.
    for (const other of [...this.files.values(), ...this.deleted.map(([, deleted]) => deleted)]) {
      if (other.writtenFor === episodeId) other.writtenFor = undefined;
    }
    file.writtenFor = episodeId;
  }

  /**
   * Any number picks a file by wrapping round: 7 among three files gives the second. The lower
   * bound of 1 avoids a remainder by zero, and an empty folder yields undefined.
   */
  private fileAt = (at: number) => [...this.files.keys()][at % Math.max(this.files.size, 1)];

  remove(at: number): void {
    const id = this.fileAt(at);
    const file = this.files.get(id ?? "");
    if (id === undefined || !file) return;
    this.files.delete(id);
    this.deleted.push([id, file]);
  }

  bringBack(at: number): void {
    const [found] = this.deleted.splice(at % Math.max(this.deleted.length, 1), 1);
    // A file that has taken the name meanwhile is not overwritten; the deleted one is then gone
    // for good.
    if (found && !this.files.has(found[0])) this.files.set(...found);
  }

  /** Another program tells nobody, but the author leaves the number. */
  rename(at: number, isInside: boolean): void {
    const id = this.fileAt(at);
    const file = this.files.get(id ?? "");
    if (id === undefined || !file) return;
    // Inside the program the new name has no chapter number, so only the updated document can keep
    // the pair. Outside, what stands before the first hyphen stays: "第2章-手写3" may become
    // "第2章-改名4".
    const newId = isInside ? `雨夜${++this.count}` : `${/^[^-]*/.exec(id)?.[0]}-改名${++this.count}`;
    this.files.delete(id);
    this.files.set(newId, file);
    if (isInside) this.document = withRenamedChapters(this.document, new Map([[id, newId]])) ?? this.document;
  }

  planBetween(at: number): void {
    const { episode_outlines: episodes = [], novel } = this.document;
    const id = newEpisodeId(episodes, novel?.episode_chapters);
    const { episodeActions } = buildInsertChapterActions([], episodes, at, { id, title: "插曲" });
    this.document = { ...this.document, episode_outlines: applyEpisodeActions(episodes, episodeActions) };
  }

  writeByHand(number: number): void {
    // May share its number with a file that is already there, and has no order to tell them apart.
    this.files.set(`第${number + 1}章-手写${++this.count}`, { order: null });
  }

  run(at: number): void {
    const { episode_outlines: episodes = [] } = this.document;
    const { id: episodeId = "" } = episodes[at % episodes.length] ?? {};
    const { chapterId = "" } = chapterToWrite(this.document, episodeId);
    // Asks the folder and not the document, which may not know of the newest files yet.
    const plan = planAutoCreateChapter({ episodeId, document: this.document, isTaken: (stem) => this.files.has(stem) });
    const target = chapterId || plan?.stem || "";
    const replaced = this.files.get(target);
    if (plan) expect(replaced).toBeUndefined();
    // The central promise: the text that a run replaces is nobody's or the same episode's, never
    // another's.
    expect([undefined, episodeId]).toContain(replaced?.writtenFor);
    // The window may not have seen that the file of the episode has a new name.
    const written: File = { order: replaced?.order ?? null };
    // Takes the claim from the episode's earlier files before the new one is stored, so that one
    // file at most is written for it.
    this.isToldBy(written, episodeId);
    this.files.set(target, written);
    const episode_chapters = withPair(this.document.novel?.episode_chapters, episodeId, target);
    const { chapters = [] } = this.document.novel ?? {};
    // Adding a chapter that is already listed would put its id there twice. The place 0 of an
    // added one is provisional until the next follow().
    const isKnown = chapters.some(({ id }) => id === target);
    const added: Chapter = { id: target, title: target, sort_order: 0, sections: [] };
    this.document = {
      ...this.document,
      novel: { ...this.document.novel, chapters: isKnown ? chapters : [...chapters, added], episode_chapters },
    };
    expect(chaptersByEpisode(this.document).get(episodeId)).toBe(target);
  }
}

/**
 * Serves as a position, a chapter number or a count of written files; it may exceed what the book
 * has, so its users wrap or cap it where they need to.
 */
const at = fc.nat({ max: 7 });
const step = fc.oneof(
  fc.record({ does: fc.constantFrom("remove", "bringBack", "planBetween", "writeByHand", "run"), at } as const),
  fc.record({ does: fc.constant("rename"), at, isInside: fc.boolean() } as const),
);

test("whatever happens to a book, no run replaces the text of another episode, and window and document agree", () => {
  fc.assert(
    fc.property(
      fc.record({ episodes: fc.integer({ min: 1, max: 6 }), written: at, hasOrders: fc.boolean() }),
      // The window needs a moment to see what has changed.
      fc.array(fc.tuple(step, fc.boolean()), { maxLength: 14 }),
      ({ episodes, written, hasOrders }, steps) => {
        const book = new Book(episodes, written, hasOrders);
        for (const [next, isSeen] of steps) {
          if (next.does === "rename") book.rename(next.at, next.isInside);
          else book[next.does](next.at);
          // Unseen steps pile up, so a run may meet several renames and deletions at once.
          if (isSeen) book.follow();
        }
      },
    ),
    { numRuns: 2000 },
  );
});

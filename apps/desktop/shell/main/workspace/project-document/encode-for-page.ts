import { type EncodedItems, type EncodedReply, encodeReply } from "@tessary/desktop-host";
import { batchesOf, isRecord, type ProjectDocument, type StoredChapterList } from "@tessary/shared-contracts";

/** A document as a page gets it. */
export interface EncodedDocument extends Pick<EncodedReply, "parts" | "ahead"> {
  /** The list of its chapters alone, which the author sees first. */
  chapters: readonly Uint8Array[];
}

/** The page takes them in within a few milliseconds. */
const ITEMS_AT_ONCE = 500;
/** A document has its long lists in its fields, or is one itself there. */
const DEEPEST_LEVEL = 2;

/** Long lists travel ahead, piece by piece, so that the page can answer its author in between. */
export function encodeForPage(document: ProjectDocument): EncodedDocument {
  const ahead: EncodedItems[] = [];
  const withoutLongLists = (value: unknown, place: readonly string[]): unknown => {
    if (Array.isArray(value) && value.length > ITEMS_AT_ONCE) {
      for (const items of batchesOf(value, ITEMS_AT_ONCE)) ahead.push({ place, items: encodeReply(items) });
      return [];
    }
    if (!isRecord(value) || place.length === DEEPEST_LEVEL) return value;
    return Object.fromEntries(
      Object.entries(value).map(([name, part]) => [name, withoutLongLists(part, [...place, name])]),
    );
  };
  const chapters = encodeReply(chapterListOf(document));
  return { parts: encodeReply(withoutLongLists(document, [])), ahead, chapters };
}

/** Without their summaries, which are most of it. */
function chapterListOf({ episode_outlines = [], novel }: ProjectDocument): StoredChapterList {
  const chapters = (novel?.chapters ?? []).map(({ summary, ...chapter }) => chapter);
  return {
    episode_outlines: episode_outlines.map(({ id, index }) => ({ id, index })),
    novel: { chapters, episode_chapters: novel?.episode_chapters },
  };
}

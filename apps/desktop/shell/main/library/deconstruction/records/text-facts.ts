import {
  type DeconChapterFacts,
  type DeconDictionary,
  type DeconEntity,
  type DeconPassState,
  deconChapterFactsSchema,
  deconDictionarySchema,
  deconEntitySchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { OF_MATERIAL } from "./job-rows";
import type { createPassStates } from "./pass-states";
import { createRecordTable } from "./record-table";

const textVersion = { materialRef: "material_ref", derivedHash: "derived_hash" } as const;
const OF_TEXT = "WHERE material_ref = ? AND derived_hash = ?";

const dictionaries = createRecordTable(deconDictionarySchema, {
  name: "tessary_decon_dictionary",
  key: ["materialRef", "derivedHash"],
  columns: { ...textVersion, entries: "entries_json" },
});
const chapterFacts = createRecordTable(deconChapterFactsSchema, {
  name: "tessary_decon_facts",
  key: ["materialRef", "derivedHash", "chapterIndex"],
  columns: { ...textVersion, chapterIndex: "chapter_index", facts: "facts_json" },
});
const entityRows = createRecordTable(deconEntitySchema, {
  name: "tessary_decon_entity",
  key: ["materialRef", "derivedHash", "canonicalName"],
  columns: {
    ...textVersion,
    canonicalName: "canonical_name",
    type: "type",
    aliases: "aliases_json",
    mentions: "mentions_json",
    audit: "audit_json",
  },
});

/** Answers the facts of all chapters, in their order. */
export type ChapterFactsReader = (materialRef: string, derivedHash: string) => Promise<readonly DeconChapterFacts[]>;

/** What was read out of one version of a material's text. All jobs over the same text share it. */
export function createTextFacts(
  { getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">,
  { upsertDeconPassState }: Pick<ReturnType<typeof createPassStates>, "upsertDeconPassState">,
) {
  /** Grows with each change, so that a reader knows whether it still has what is stored. */
  let factsVersion = 0;

  /** The chapters that have facts. Takes no time, unlike the facts themselves. */
  const listDeconFactsChapters = (materialRef: string, derivedHash: string): number[] =>
    getDb()
      .prepare<[string, string], number>(
        `SELECT chapter_index FROM tessary_decon_facts ${OF_TEXT} ORDER BY chapter_index`,
      )
      .pluck()
      .all(materialRef, derivedHash);

  const readDeconChapterFacts: ChapterFactsReader = (materialRef, derivedHash) =>
    chapterFacts.listInTurns(getDb(), `${OF_TEXT} ORDER BY chapter_index`, materialRef, derivedHash);

  const replaceDeconEntities = (materialRef: string, derivedHash: string, entities: readonly DeconEntity[]): void =>
    transaction((db) => {
      db.prepare(`DELETE FROM tessary_decon_entity ${OF_TEXT}`).run(materialRef, derivedHash);
      entityRows.insert(db, entities);
    });

  return {
    upsertDeconDictionary: (dictionary: DeconDictionary): void => dictionaries.upsert(getDb(), dictionary),
    getDeconDictionary: (materialRef: string, derivedHash: string): DeconDictionary | null =>
      dictionaries.get(getDb(), materialRef, derivedHash),

    upsertDeconChapterFacts(row: DeconChapterFacts): void {
      factsVersion += 1;
      chapterFacts.upsert(getDb(), row);
    },
    getDeconChapterFacts: (materialRef: string, derivedHash: string, chapterIndex: number): DeconChapterFacts | null =>
      chapterFacts.get(getDb(), materialRef, derivedHash, chapterIndex),
    listDeconFactsChapters,
    /** Holds up the window for a second when the novel is long: see `readDeconChapterFacts`. */
    listDeconChapterFacts: (materialRef: string, derivedHash: string): DeconChapterFacts[] =>
      chapterFacts.list(getDb(), `${OF_TEXT} ORDER BY chapter_index`, materialRef, derivedHash),
    /** The same with pauses for the window. */
    readDeconChapterFacts,

    /** For the passes of one run, which all need the same facts: reads them again only after a change. */
    createDeconFactsReader(): ChapterFactsReader {
      let known: { key: string; facts: readonly DeconChapterFacts[] } | undefined;
      return async (materialRef, derivedHash) => {
        const key = `${materialRef} ${derivedHash} ${factsVersion}`;
        if (known?.key !== key) known = { key, facts: await readDeconChapterFacts(materialRef, derivedHash) };
        return known.facts;
      };
    },

    replaceDeconEntities,
    /** By name. */
    listDeconEntities: (materialRef: string, derivedHash: string): DeconEntity[] =>
      entityRows.list(getDb(), `${OF_TEXT} ORDER BY canonical_name`, materialRef, derivedHash),
    /** The same with pauses for the window: a hero has thousands of mentions. */
    readDeconEntities: (materialRef: string, derivedHash: string): Promise<DeconEntity[]> =>
      entityRows.listInTurns(getDb(), `${OF_TEXT} ORDER BY canonical_name`, materialRef, derivedHash),
    replaceDeconEntitiesWithPassState: (
      materialRef: string,
      derivedHash: string,
      entities: readonly DeconEntity[],
      state: DeconPassState,
    ): void =>
      transaction(() => {
        replaceDeconEntities(materialRef, derivedHash, entities);
        upsertDeconPassState(state);
      }),

    deleteDeconTextFactsByMaterial(materialId: string): void {
      factsVersion += 1;
      transaction((db) => {
        for (const table of ["tessary_decon_facts", "tessary_decon_entity", "tessary_decon_dictionary"])
          db.prepare(`DELETE FROM ${table} WHERE ${OF_MATERIAL}`).run(materialId);
      });
    },
  };
}

import { allOf } from "../world-state/world-rows";

/** Softens the lead of an arm's first hits, so that an entry which both arms find comes before them. */
export const RRF_K = 60;

/** A table of entries that is searched by words and by meaning. */
export interface SearchedTable {
  entries: string;
  id: string;
  fullText: string;
  vectors: string;
  /** Where the words of `c` stand besides its name. */
  text: string;
  /** Whether `c` sums up what other entries tell. The full-text index holds more of it than counts here. */
  isSummary?: string;
  /** What a hit tells of its entry: columns of `c`. */
  hit: string;
}

export interface HybridQuery {
  /** Columns that entries and their vectors have in common, with the value wanted. An empty one filters nothing. */
  filter: Readonly<Record<string, string | undefined>>;
  /** One of them is enough. */
  tags?: readonly string[];
  /** From `searchTerms`. */
  terms: readonly string[];
  vector: Buffer | undefined;
  /** The most matches of each arm, and of the whole. */
  window: number;
  /** An entry can have several vectors, and some filters apply only after the nearest are found. */
  vectorWindow: number;
}

/**
 * One statement that searches by words and by meaning, as far as there are terms and a vector, and joins what all find.
 * Without either it answers what was changed last. Values are bound; only names of this code stand in the text.
 */
export function buildRrfQuery(table: SearchedTable, query: HybridQuery): { sql: string; values: object } {
  const { entries, id, hit } = table;
  const { filter, tags = [], terms, vector, window, vectorWindow } = query;
  const wanted = Object.entries(filter).filter(([, value]) => value);
  const passes =
    allOf(
      ...wanted.map(([column]) => `c.${column} = @${column}`),
      tags.length > 0 && "EXISTS (SELECT 1 FROM json_each(c.tags) WHERE value IN (SELECT value FROM json_each(@tags)))",
    ) || "TRUE";
  const vectorPasses = allOf(
    "embedding MATCH @vector AND k = @vectorWindow",
    ...wanted.map(([at]) => `${at} = @${at}`),
  );
  const bound = terms.map(bindTerm);
  const values = {
    ...Object.fromEntries(wanted),
    tags: JSON.stringify(tags),
    ...Object.assign({}, ...bound.map((term) => term.values)),
    vector,
    window,
    vectorWindow,
  };

  const fragments = bound.filter(({ isFragment }) => isFragment);
  const arms = [
    ...bound.filter(({ isFragment }) => !isFragment).map((phrase) => fullTextArm(table, passes, phrase)),
    fragments.length > 0 && fragmentArm(table, passes, fragments),
    vector && vectorArm(table, vectorPasses),
  ].filter(Boolean);
  if (arms.length === 0) {
    const sql = `SELECT ${hit}, 0 AS score FROM ${entries} AS c WHERE ${passes}
      ORDER BY c.updated_at DESC, c.${id} LIMIT @window`;
    return { sql, values };
  }
  const sql = `WITH found AS (${arms.join(" UNION ALL ")})
    SELECT ${hit}, sum(share) AS score, min(fts_rank) AS ftsRank, max(vector_kind) AS vectorKind,
      max(vec_distance) AS vecDistance
    -- CROSS keeps the database from going through all entries for the few that were found.
    FROM found CROSS JOIN ${entries} AS c ON c.${id} = found.id
    WHERE ${passes} GROUP BY c.${id} ORDER BY score DESC, c.${id} LIMIT @window`;
  return { sql, values };
}

interface BoundTerm {
  text: string;
  pattern: string;
  weight: string;
  /** The index holds pieces of three characters, and most names have two. */
  isFragment: boolean;
  values: Record<string, string | number>;
}

/** The single words weigh as much as the whole query together, so that meaning keeps its say. */
function bindTerm(term: string, at: number, terms: readonly string[]): BoundTerm {
  const isFragment = [...term].length < 3;
  const pattern = `%${term.replace(/[\\%_]/g, "\\$&")}%`;
  const weight = at === 0 ? 1 : 1 / (terms.length - 1);
  return {
    text: `@term${at}`,
    pattern: `@pattern${at}`,
    weight: `@weight${at}`,
    isFragment,
    values: { [`term${at}`]: `"${term}"`, [`pattern${at}`]: pattern, [`weight${at}`]: weight },
  };
}

// Each arm gives its entries a share of the score by their place: id, share, fts_rank, vector_kind, vec_distance.

const SHARE = (order: string) => `1.0 / (${RRF_K} + row_number() OVER (ORDER BY ${order})) AS share`;

/** Whether the fragment or phrase stands in the name or the text of `c`. */
const holds = ({ text }: SearchedTable, { pattern }: BoundTerm) =>
  `(c.name LIKE ${pattern} ESCAPE '\\' OR ${text} LIKE ${pattern} ESCAPE '\\')`;

function fullTextArm(table: SearchedTable, passes: string, term: BoundTerm): string {
  const { entries, id, fullText, isSummary } = table;
  const { text, weight } = term;
  const counts = isSummary ? `AND (NOT ${isSummary} OR ${holds(table, term)})` : "";
  return `SELECT id, ${weight} * ${SHARE("fts_rank, id")}, fts_rank, NULL AS vector_kind, NULL AS vec_distance
    FROM (SELECT c.${id} AS id, rank AS fts_rank FROM ${fullText} JOIN ${entries} AS c ON c.rowid = ${fullText}.rowid
      WHERE ${fullText} MATCH ${text} AND ${passes} ${counts} ORDER BY rank LIMIT @window)`;
}

/**
 * Goes through all entries once. Those that tell most of what was asked come first, then those named so: a fragment that
 * few hold says more than the hero's name, which stands in every chapter.
 */
function fragmentArm(table: SearchedTable, passes: string, fragments: readonly BoundTerm[]): string {
  const { entries, id, isSummary = "FALSE" } = table;
  const each = (write: (at: number, fragment: BoundTerm) => string, separator = ", ") =>
    fragments.map((fragment, at) => write(at, fragment)).join(separator);
  const isNamed = each((_, { pattern }) => `c.name LIKE ${pattern} ESCAPE '\\'`, " OR ");
  const told = each((at, { weight }) => `${weight} * holds${at} * rarity${at}`, " + ");
  const order = "told DESC, is_named DESC, is_summary, updated_at DESC, id";
  // Put down before they are chosen from: otherwise each text would be gone through twice.
  return `SELECT id, told * ${SHARE(order)}, NULL AS fts_rank, NULL AS vector_kind, NULL AS vec_distance
    FROM (
      WITH seen AS MATERIALIZED (
        SELECT c.${id} AS id, c.updated_at, (${isNamed}) AS is_named, ${isSummary} AS is_summary,
          ${each((at, fragment) => `${holds(table, fragment)} AS holds${at}`)}
        FROM ${entries} AS c WHERE ${passes}),
      held AS (SELECT * FROM seen WHERE ${each((at) => `holds${at}`, " OR ")}),
      rarities AS (SELECT ${each((at) => `ln(1 + 1.0 * count(*) / max(1, sum(holds${at}))) AS rarity${at}`)} FROM held)
      SELECT id, updated_at, is_named, is_summary, (${told}) * ${fragments.length} / (${each((at) => `rarity${at}`, " + ")}) AS told
      FROM held, rarities ORDER BY ${order} LIMIT @window)`;
}

/** The vector table takes no other order than its own, so what it finds is set down before it is grouped. */
function vectorArm({ id, vectors }: SearchedTable, passes: string): string {
  return `SELECT id, ${SHARE("vec_distance, id")}, NULL AS fts_rank, vector_kind, vec_distance
    FROM (
      WITH nearest AS MATERIALIZED (SELECT ${id} AS id, vector_kind, distance FROM ${vectors} WHERE ${passes})
      -- With MIN the kind is that of the nearest vector.
      SELECT id, vector_kind, MIN(distance) AS vec_distance FROM nearest GROUP BY id)`;
}

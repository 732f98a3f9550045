import type { ResolvedModel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { storedStatement } from "../../ground/database/create-table";
import { ENTRY_VECTORS } from "../../ground/database/tables/story-entries";
import { dimensionIn, replaceVectorTable } from "../../ground/database/vector-tables";
import type { Logger } from "../../ground/logging/process-logger";
import type { Embed, EmbeddingCalls } from "./embedding-calls";

/** The length of the vectors that a table takes, or null when there is no such table. */
export function getCurrentVecDim(db: Database, table = ENTRY_VECTORS.name): number | null {
  const statement = storedStatement(db, table);
  return statement === undefined ? null : dimensionIn(statement);
}

/** The vector as the vector tables take it. Every system we run on stores numbers little-endian, as they want them. */
export function floatArrayToBuffer(numbers: readonly number[]): Buffer {
  return Buffer.from(Float32Array.from(numbers).buffer);
}

/** Measures the vectors of a model on the first text that says something. Throws when the model answers no vector. */
export async function probeEmbeddingDim(
  embed: Embed,
  model: ResolvedModel,
  texts: readonly string[],
  calls: EmbeddingCalls,
): Promise<number> {
  const [vector] = await embed(model, [texts.find((text) => text.trim() !== "") ?? "probe"], calls);
  if (!vector?.length) throw new Error("embedding endpoint returned an empty/invalid vector (dim=0)");
  return vector.length;
}

export interface VectorTableNeeds {
  database: Pick<StoryDatabase, "getDb" | "isSqliteVecAvailable">;
  embed: Embed;
  log: Logger;
}

export type EntryVectorTable = ReturnType<typeof createEntryVectorTable>;

/** Keeps the one table of story vectors at the length that the embedding model gives them. */
export function createEntryVectorTable({ database, embed, log }: VectorTableNeeds) {
  /** Answers whether the table was made anew. Every project has then lost its vectors, and its entries wait for new ones. */
  const ensureEntryVecDim = (newDim: number): boolean => {
    const db = database.getDb();
    if (!database.isSqliteVecAvailable()) return false;
    const oldDim = getCurrentVecDim(db);
    if (oldDim === newDim) return false;
    replaceVectorTable(db, ENTRY_VECTORS, newDim);
    log.info({ oldDim, newDim }, "tessary entry_vec (re)created at new dim (all projects' vectors dropped)");
    return true;
  };

  return {
    ensureEntryVecDim,
    probeEmbeddingDim: (model: ResolvedModel, texts: readonly string[], calls: EmbeddingCalls) =>
      probeEmbeddingDim(embed, model, texts, calls),

    /** Leaves the table as it is, and throws, when the model cannot be measured. */
    async fitToModel(model: ResolvedModel, texts: readonly string[], calls: EmbeddingCalls) {
      const newDim = await probeEmbeddingDim(embed, model, texts, calls);
      return { newDim, dimChanged: ensureEntryVecDim(newDim) };
    },
  };
}

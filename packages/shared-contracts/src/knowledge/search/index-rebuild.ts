import type { Refused } from "../../record-rules/refused";

export type IndexRebuildReply =
  | {
      ok: true;
      /** Sources whose vectors were computed anew. */
      reindexed: number;
      /** The vectors have another length than before. */
      dimChanged: boolean;
      newDim: number | null;
      /** Missing for the index of a story. */
      cardsReembedded?: number;
    }
  | Refused<"no-embedding-model" | "no-project-path" | "sweep-in-progress" | "operation-failed">;

import {
  CARD_CRAFT_ID_PREFIX,
  type CraftCard,
  type CraftHit,
  type CraftTeachingAnchor,
  decodeCardCraftId,
  errorMessage,
  MATERIAL_CRAFT_ID_PREFIX,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";

/** Where a passage stands in the text that was derived from its material. */
export type SourceSpan = Omit<CraftTeachingAnchor, "chapterIndex">;

/** What the library knows of a hit beyond the index. */
export interface CraftReaders {
  getCraftCard(cardId: string): CraftCard | null;
  getCraftTerm(termId: string): { name: string } | null;
  getMaterialRow(materialId: string): { name: string } | null;
  /** By the passage's craft id. */
  lookupMaterialChunkSpans(craftIds: readonly string[]): ReadonlyMap<string, SourceSpan>;
}

export interface CardNote {
  card: CraftCard;
  termName: string | undefined;
}

export interface CardRenderContext {
  /** By craft id. A card that may not be shown has none. */
  notes: ReadonlyMap<string, CardNote>;
  /** By material id. */
  materialNames: ReadonlyMap<string, string | undefined>;
}

/** Undefined where no hit is a passage of a material, or where their places cannot be read. */
export function collectMaterialSpanNotes(
  hits: readonly CraftHit[],
  readers: CraftReaders | undefined,
  log: Logger,
): ReadonlyMap<string, SourceSpan> | undefined {
  const craftIds = hits.map(({ craftId }) => craftId);
  if (!readers || !craftIds.some((id) => id.startsWith(MATERIAL_CRAFT_ID_PREFIX))) return undefined;
  return readOrWarn(() => readers.lookupMaterialChunkSpans(craftIds), log);
}

/** Undefined where no hit is a card, or where the cards cannot be read. */
export function collectCardRenderContext(
  hits: readonly CraftHit[],
  readers: CraftReaders | undefined,
  log: Logger,
): CardRenderContext | undefined {
  const cardHits = hits.filter(({ craftId }) => craftId.startsWith(CARD_CRAFT_ID_PREFIX));
  if (!readers || cardHits.length === 0) return undefined;
  return readOrWarn(() => {
    const termNames: Names = new Map();
    const materialNames: Names = new Map();
    const notes = new Map<string, CardNote>();
    for (const { craftId } of cardHits) {
      const cardId = decodeCardCraftId(craftId);
      if (cardId === null) continue;
      const card = readers.getCraftCard(cardId);
      if (card?.status !== "verified") {
        log.warn(
          { craftId, status: card?.status ?? null },
          "query_craft: card hit skipped (card missing or no longer verified)",
        );
        continue;
      }
      notes.set(craftId, { card, termName: nameOnce(termNames, card.termId, readers.getCraftTerm) });
      for (const { materialId } of card.teachings) nameOnce(materialNames, materialId, readers.getMaterialRow);
    }
    return { notes, materialNames };
  }, log);
}

type Names = Map<string, string | undefined>;

/** Several cards share their term and their materials. */
function nameOnce(names: Names, id: string, read: (id: string) => { name: string } | null): string | undefined {
  if (!names.has(id)) names.set(id, read(id)?.name);
  return names.get(id);
}

function readOrWarn<Notes>(read: () => Notes, log: Logger): Notes | undefined {
  try {
    return read();
  } catch (error) {
    log.warn({ err: errorMessage(error) }, "query_craft: sources of the hits not read - shown as indexed");
    return undefined;
  }
}

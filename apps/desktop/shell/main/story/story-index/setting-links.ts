import { type AssetCard, cardAliases } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { storedIdsIn } from "../../ground/database/stored-ids";

/** From everything that a card is called to its id. */
export type CardLookup = ReadonlyMap<string, string>;

/** Of two cards with one name, the later one answers to it. */
export function buildCardLookup(cards: readonly AssetCard[]): CardLookup {
  const lookup = new Map<string, string>();
  for (const card of cards) {
    for (const name of [card.id, card.name.trim(), ...cardAliases(card)]) {
      if (name !== "") lookup.set(name, card.id);
    }
  }
  return lookup;
}

/** The cards that a document names, each once. */
export function resolveSettingLinks(
  names: readonly string[],
  cards: CardLookup,
  onUnresolved: (name: string) => void,
): string[] {
  const cardIds = new Set<string>();
  for (const name of names) {
    const cardId = cards.get(name);
    if (cardId === undefined) onUnresolved(name);
    else cardIds.add(cardId);
  }
  return [...cardIds];
}

/** Both ends of a relation are named by the ids that the project knows. */
export function replaceSettingLinks(
  db: Database,
  projectId: string,
  entryId: string,
  cardIds: readonly string[],
): void {
  deleteSettingLinks(db, projectId, entryId);
  const insert = db.prepare(`
    INSERT OR REPLACE INTO tessary_relation (relation_id, project_id, src_entry_id, tgt_entry_id, relation_type, source)
    VALUES (?, ?, ?, ?, 'setting_link', 'setting_link')`);
  const relationIdOf = storedIdsIn(db, "tessary_relation", projectId);
  for (const cardId of cardIds) {
    insert.run(relationIdOf(settingLinkRelationId(entryId, cardId)), projectId, entryId, cardId);
  }
}

export function deleteSettingLinks(db: Database, projectId: string, entryId: string): void {
  db.prepare("DELETE FROM tessary_relation WHERE project_id = ? AND src_entry_id = ? AND source = 'setting_link'").run(
    projectId,
    entryId,
  );
}

function settingLinkRelationId(entryId: string, cardId: string): string {
  return `setting_link:${entryId}:${cardId}`;
}

import { type AssetCard, isRecord, recordsIn } from "@tessary/shared-contracts";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { resolveEpisodeId } from "../artifact-keys";
import { chapterCast } from "../brief/chapter-cast";
import { resolveBriefInput } from "../brief/compile-brief";

const MOST_CARDS = 16;
/** In characters, of one card. */
const LONGEST_CARD = 1200;

/** How the card is kept and linked, and what the text must not give away: who needs it looks it up. */
const LEFT_OUT: ReadonlySet<string> = new Set([
  "id",
  "type",
  "name",
  "tags",
  "relationships",
  "firstAppearance",
  "sourceRefs",
  "status",
  "tier",
  "secrets",
] satisfies (keyof AssetCard)[]);

/** Who and what the chapter is planned with, as their cards tell it: a line each. */
export function castCardsForPrompt({ artifacts }: Pick<RunSnapshot, "artifacts">): string {
  const { chapter_brief_input, asset_cards } = artifacts;
  const episodeId = resolveEpisodeId(chapter_brief_input);
  const { leaderBrief } = resolveBriefInput(chapter_brief_input, "");
  const cards = new Map(recordsIn(asset_cards).map((card) => [card.id, card]));
  const cast = chapterCast(artifacts, episodeId, leaderBrief).slice(0, MOST_CARDS);
  return cast
    .flatMap((id) => {
      const card = cards.get(id);
      return card ? `${card.name}（${card.type}）${tell(card)}` : [];
    })
    .join("\n");
}

/** Whole groups of fields, as many as there is room for. */
function tell(card: Record<string, unknown>): string {
  let room = LONGEST_CARD;
  const groups = Object.entries(card).flatMap(([field, value]) => {
    const told = LEFT_OUT.has(field) ? undefined : filledParts(value);
    return told === undefined ? [] : [[field, told] as const];
  });
  const kept = groups.filter(([field, told]) => {
    room -= field.length + JSON.stringify(told).length;
    return room >= 0;
  });
  return JSON.stringify(Object.fromEntries(kept)) + (kept.length < groups.length ? "（还有，用 get_entry 查）" : "");
}

function filledParts(value: unknown): unknown {
  if (value === null || value === undefined || value === "") return undefined;
  if (Array.isArray(value)) return value.length > 0 ? value : undefined;
  if (!isRecord(value)) return value;
  const parts = Object.entries(value).flatMap(([key, part]) => {
    const told = filledParts(part);
    return told === undefined ? [] : [[key, told] as const];
  });
  return parts.length > 0 ? Object.fromEntries(parts) : undefined;
}

/*
 * Turns the stored relationship graph into prompt lines for the chapter's cast, or undefined when
 * no line is left. Edges point at node ids and nodes at card ids, so names are looked up in two
 * steps.
 */
import { isFilledText, recordOf, recordsIn } from "@tessary/shared-contracts";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { resolveEpisodeId } from "../artifact-keys";
import { chapterCast } from "../brief/chapter-cast";
import { resolveBriefInput } from "../brief/compile-brief";

const MOST_RELATIONS = 40;

/** How the chapter's people stand to each other, a line each, from the project's relationship graph as it was stored. */
export function castRelations(artifacts: RunSnapshot["artifacts"], relationshipGraph: unknown): string | undefined {
  const { nodes, edges } = recordOf(relationshipGraph) ?? {};
  const { leaderBrief } = resolveBriefInput(artifacts.chapter_brief_input, "");
  const cast = new Set<unknown>(chapterCast(artifacts, resolveEpisodeId(artifacts.chapter_brief_input), leaderBrief));
  const cards = new Map(recordsIn(artifacts.asset_cards).map(({ id, name }) => [id, name]));
  // Keyed by node id: n-hesi leads to the card hesi and its name. Nodes outside the cast get no
  // entry, which later drops their edges.
  const names = new Map(
    recordsIn(nodes).flatMap(({ id, assetCardId }) => (cast.has(assetCardId) ? [[id, cards.get(assetCardId)]] : [])),
  );
  const lines = recordsIn(edges).flatMap(({ from, to, relationType, label, visibility }) => {
    const [one, other] = [names.get(from), names.get(to)];
    // Both ends need a name, so a relation to someone outside the chapter is not told.
    if (!one || !other) return [];
    const secret = visibility === "secret" ? "，旁人不知道" : "";
    return `${one} → ${other}：${isFilledText(label) ? label : relationType}${secret}`;
  });
  return lines.slice(0, MOST_RELATIONS).join("\n") || undefined;
}

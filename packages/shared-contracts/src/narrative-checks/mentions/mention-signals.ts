/*
 * Compares what the writer declared about a chapter's cast with what the text, the world state and
 * the plan show, and puts each difference into words. Declared names are resolved to cards first;
 * the facts about each card are then filtered against that result, while names that led to no
 * card, or only through their attribution, become signals themselves. Signals come grouped by kind
 * and sorted within each. The wording half works from the loose stored form, so it also copes with
 * absent fields and unfamiliar kinds.
 */
import { compareCodeUnits } from "../../text/code-unit-order";
import { type AliasSuggestion, resolveCastNames, type UnresolvedName } from "./cast-names";
import type { MentionChannels } from "./mention-ledger";

/** Where the writer's declaration, the text, the world state and the plan of a chapter disagree. */
export type MentionSignal = { episodeId: string } & (
  | { kind: "hard_miss" | "plan_deviation"; entryId: string }
  | { kind: "soft_miss"; entryId: string; coarseCount: number }
  | ({ kind: "new_face" } & UnresolvedName)
  | ({ kind: "alias_suggestion" } & AliasSuggestion)
);

export function computeMentionSignals({
  episodeId,
  cardIndex,
  channelFacts,
  declaration,
}: MentionChannels & { episodeId: string }): MentionSignal[] {
  // Without a declaration all four are empty, so only plan deviations can still arise.
  const { present, mentioned, unresolved, aliasSuggestions } = resolveCastNames(declaration, cardIndex);
  // Of several facts about one card the last counts. The sort works on a new array and leaves the
  // caller's list in its order.
  const facts = [...new Map(channelFacts.map((fact) => [fact.entryId, fact])).values()].sort((a, b) =>
    compareCodeUnits(a.entryId, b.entryId),
  );
  const isDeclared = (entryId: string) => present.has(entryId) || mentioned.has(entryId);
  // Without a declaration nobody was left out of it.
  const declarable = declaration ? facts : [];
  // The filters are independent, so one card can give two signals: undeclared, with a changed
  // state and 4 hits in the text, it is both a hard and a soft miss. Declared as merely mentioned,
  // it stays a hard miss only.
  return [
    ...declarable
      .filter(({ entryId, stateChanged }) => stateChanged && !present.has(entryId))
      .map(({ entryId }): MentionSignal => ({ kind: "hard_miss", episodeId, entryId })),
    ...declarable
      .filter(({ entryId, coarseCount }) => coarseCount > 0 && !isDeclared(entryId))
      .map(({ entryId, coarseCount }): MentionSignal => ({ kind: "soft_miss", episodeId, entryId, coarseCount })),
    ...facts
      .filter(({ planLinked }) => planLinked)
      .filter((fact) => !fact.presenceShot && !fact.stateChanged && fact.coarseCount === 0 && !isDeclared(fact.entryId))
      .map(({ entryId }): MentionSignal => ({ kind: "plan_deviation", episodeId, entryId })),
    ...unresolved.sort(byName).map((face): MentionSignal => ({ kind: "new_face", episodeId, ...face })),
    ...aliasSuggestions.sort(byName).map((alias): MentionSignal => ({ kind: "alias_suggestion", episodeId, ...alias })),
  ];
}

/** A signal as it comes back from the ledger, where another version may have stored kinds that this one lacks. */
export interface StoredMentionSignal {
  kind?: string;
  episodeId?: string;
  entryId?: string;
  coarseCount?: number;
  name?: string;
  declaredAs?: string;
  belongsTo?: string;
}

export function describeMentionSignal(signal: StoredMentionSignal): string {
  // An empty id gets the placeholder as well as an absent one.
  return `[${signal.episodeId || "未知章"}] ${differenceIn(signal)}`;
}

function differenceIn({ kind, entryId, coarseCount, name, declaredAs, belongsTo }: StoredMentionSignal): string {
  switch (kind) {
    case "hard_miss":
      return `${entryId}：世界状态显示他动了戏（状态变了），但写手没把他报进本章人物表`;
    case "soft_miss":
      return `${entryId}：名字在正文出现了 ${coarseCount} 次，但写手没报（登场或被提及都没报）`;
    case "plan_deviation":
      return `${entryId}：计划里本章该登场，但正文、人物表、状态记录里都没有——计划没写成`;
    case "new_face": {
      const attribution = belongsTo ? `（写手标注归属：${belongsTo}）` : "";
      // Whatever is stored other than "present", even nothing, reads as mentioned.
      return `新面孔「${name}」：写手申报他${declaredAs === "present" ? "登场" : "被提及"}${attribution}，但项目没有对应的卡`;
    }
    case "alias_suggestion":
      return `称呼「${name}」：写手用它指 ${entryId}，但这张卡的别名清单里没有——补录后记账与检索才都认得这个称呼`;
    default:
      // Stored kinds are open text, so an unknown one gets a readable line instead of an error.
      return `未知信号类型（kind=${kind || "(缺失)"}）——无法解读，建议重收该章出场账`;
  }
}

function byName(a: { name: string }, b: { name: string }): number {
  return compareCodeUnits(a.name, b.name);
}

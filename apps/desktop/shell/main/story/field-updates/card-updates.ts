/*
 * Describes the asset card tool for the shared action list handler: schemas, texts, and the checks
 * made before the actions are applied. Added cards are first held against the stored ones, by id
 * and then by name, and one clash refuses the whole batch. Otherwise the shared function applies
 * the actions, and the answers report on the resulting list.
 */
import {
  type AssetCard,
  type AssetCardAction,
  applyAssetCardActions,
  assetCardActionSchema,
  assetCardsSchema,
  assetCardTypeSchema,
  cardAliases,
} from "@tessary/shared-contracts";
import type { ActionListTool } from "./action-list-tool";

/**
 * The card types come from the schema, so the hint cannot fall behind it.
 */
const OPERATIONS = `add_card（card：完整分型卡，id+type+name 必填，type 从 ${assetCardTypeSchema.options.join("、")} 里选）/ update_card（cardId + patch）/ remove_card（cardId）`;

export const cardUpdates: ActionListTool<"asset_cards", AssetCardAction> = {
  toolId: "asset_cards_update",
  field: "asset_cards",
  label: "资产卡",
  editReason: "智能体增量编辑资产卡",
  actionSchema: assetCardActionSchema,
  valueSchema: assetCardsSchema,
  emptyListHint: OPERATIONS,
  operations: OPERATIONS,
  invalidValue: {
    name: "卡",
    hint: "add_card 须携带完整卡（id + type + name 必填），update_card 的 patch 须可合并进合法卡。",
  },
  // Names are looked at only when no id is taken.
  refuse: (stored, actions) => refuseTakenIds(stored, actions) ?? refuseTakenNames(stored, actions),
  apply: applyAssetCardActions,
  // One addition and one removal of a stored card on a list of 5 report 2 actions and still 5
  // cards.
  applied: ({ value, actions }) => ({
    output: `资产卡已生效（${actions.length} 项操作 → 调整后共 ${value.length} 张卡，已写入项目设定并同步更新检索）。\n${actions.map(actionLine).join("\n")}`,
    metadata: {
      ok: true,
      applied: true,
      actionCount: actions.length,
      cardCount: value.length,
      summary: `资产卡 · ${actions.length} 项操作已生效（自动应用）`,
    },
  }),
  ready: ({ value }) => ({
    output: `资产卡更新已备好：调整后共 ${value.length} 张卡。请在补丁面板审阅——确认后写入项目设定，并同步更新检索。`,
  }),
  leftToAuthor: (reason) =>
    `自动生效被拒（${reason}）。提议没有丢失——已转为呈给作者审阅，请在补丁面板确认（被锁定的字段拒绝自动生效是设计行为，由作者决定）。`,
};

function actionLine(action: AssetCardAction): string {
  switch (action.op) {
    case "add_card":
      return `+ 新增 ${action.card.type}「${action.card.name}」（${action.card.id}）`;
    case "update_card":
      return `~ 更新 ${action.cardId}（${Object.keys(action.patch).join(", ") || "无字段"}）`;
    case "remove_card":
      return `- 移除 ${action.cardId}`;
  }
}

/** Also where the same list removes the card first: what is meant is a change of it. */
function refuseTakenIds(stored: readonly AssetCard[], actions: readonly AssetCardAction[]): string | undefined {
  // Deprecated cards count here too: their names become free, their ids do not.
  const ids = new Set(stored.map(({ id }) => id));
  const taken = cardsAddedBy(actions).find(({ id }) => ids.has(id));
  if (taken === undefined) return undefined;
  return `add_card 的 id "${taken.id}" 已存在。请改用 update_card（cardId + patch）修改它，或另选一个新 id。`;
}

/** Of a long story, models do not know all people, and make a second card for one who has been there for long. */
function refuseTakenNames(stored: readonly AssetCard[], actions: readonly AssetCardAction[]): string | undefined {
  const removed = new Set(actions.flatMap((action) => (action.op === "remove_card" ? action.cardId : [])));
  // A name is free again once its card is deprecated or removed by the same list.
  const present = stored.filter(({ id, status }) => !removed.has(id) && status !== "deprecated");
  // The type is part of the key, so cards of different types may share a name. If c7 is called 林远
  // with the alias 阿远, a new card of the same type named 阿远 is refused and the answer points to
  // c7.
  const owners = new Map(
    present.flatMap((card) => [card.name, ...cardAliases(card)].map((name) => [`${card.type} ${name.trim()}`, card])),
  );
  // Collects every clash, so that the model can correct them all in one go.
  const known = cardsAddedBy(actions).flatMap(({ type, name }) => {
    const card = owners.get(`${type} ${name.trim()}`);
    return card ? `「${name}」（${card.id}）` : [];
  });
  if (known.length === 0) return undefined;
  return `这些已经有卡：${known.join("、")}。要补充或修改，用 update_card（cardId + patch）；确实是另一个，就在 name 里写出区别。这一批都还没有写入，改好以后整份重发。`;
}

const cardsAddedBy = (actions: readonly AssetCardAction[]): AssetCard[] =>
  actions.flatMap((action) => (action.op === "add_card" ? action.card : []));

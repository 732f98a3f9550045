/*
 * Decides which proposals may touch the plan and works out what each field would hold with them
 * applied. The gate looks at a patch alone: its field, action and shape. Projection then needs the
 * document, compares versions and merges by kind of field: cards, growth curves or single records.
 * Neither step writes; both return what passed together with the reasons for the rest, and
 * projection expects proposals that have been through the gate.
 */
import {
  type AssetCard,
  applyAssetCardActions,
  assetCardsSchema,
  type CreativeFieldKey,
  creativeBriefSchema,
  creativeFieldKeySchema,
  emotionCurveSchema,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  findNamed,
  infoReleaseMapSchema,
  isFilledText,
  isRecord,
  namedCards,
  outlineV2Schema,
  type ProjectDocument,
  pacingCurveSchema,
  recordOf,
  relationshipGraphSchema,
  sceneGraphSchema,
  worldSettingSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import { firstIssue } from "./first-issue";
import { mergeGrowthCurves } from "./growth-fragments";
import { mergeKept } from "./merge-kept";

export interface SkippedProposal {
  field: string;
  reason: string;
}

/**
 * The field is narrowed to a known key here, which is what lets projection index the document with
 * it.
 */
export interface FieldProposal extends Pick<FieldPatchEntry, "data" | "fieldVersion"> {
  field: CreativeFieldKey;
}

/** Leaves out what no chapter may change in this way. */
export function gateStorySyncPatches(patches: readonly FieldPatchEntry[]) {
  const kept: FieldProposal[] = [];
  const skipped: SkippedProposal[] = [];
  for (const patch of patches) {
    // A failed parse leaves field undefined, and that alone marks the field as unknown.
    const { data: field } = creativeFieldKeySchema.safeParse(patch.field);
    const reason = field ? refuseAtGate(patch) : "非创作字段（不在创作字段白名单内）";
    if (reason) skipped.push({ field: patch.field, reason });
    else if (field) kept.push({ ...patch, field });
  }
  return { kept, skipped };
}

function refuseAtGate({ field, action, data }: FieldPatchEntry): string | undefined {
  if (field === "promise_registry") {
    return "promise_registry 不走 story-sync（CR-E7 防线，读者债归 promise-emergence-node）";
  }
  if (action !== "merge") return `action '${action}' 非 merge（story-sync 只产 merge 补丁）`;
  // Lists are let through for growth_curve alone, because its reader accepts a list of arcs.
  const isMergeable = isRecord(data) || (field === "growth_curve" && Array.isArray(data));
  return isMergeable ? undefined : "data 非对象（merge 补丁 data 须为对象）";
}

/** Fields that are one record each. The others are lists, whose items need more than a merge. */
const RECORD_FIELDS: Partial<Record<CreativeFieldKey, z.ZodType>> = {
  creative_brief: creativeBriefSchema,
  world_setting: worldSettingSchema,
  outline: outlineV2Schema,
  emotion_curve: emotionCurveSchema,
  pacing_curve: pacingCurveSchema,
  relationship_graph: relationshipGraphSchema,
  info_release_map: infoReleaseMapSchema,
  scene_graph: sceneGraphSchema,
};

/** What each field would hold with the proposals in it. The document stays as it is. */
export function projectStorySyncPatches(document: ProjectDocument, proposals: readonly FieldProposal[]) {
  const values = new Map<CreativeFieldKey, unknown>();
  const skipped: SkippedProposal[] = [];
  for (const { field, data, fieldVersion } of proposals) {
    const skip = (reason: string) => void skipped.push({ field, reason });
    const version = document.field_metadata?.[field]?.version;
    // A field without a recorded version accepts any proposal. Otherwise the numbers must be
    // equal: extracted at 0 and now at 1 is refused, since the field was edited in between.
    if (version !== undefined && version !== fieldVersion) {
      skip(`版本过期（提取时 v${fieldVersion}，当前 v${version}——字段在提取后被编辑过）`);
      continue;
    }
    // A second proposal for a field builds on the first.
    const current = values.get(field) ?? document[FIELD_TO_KEY[field]] ?? undefined;
    const value = project(field, current, data, skip);
    // A proposal that fails leaves the value built by earlier ones in place.
    if (value !== undefined) values.set(field, value);
  }
  return { values, skipped };
}

type Skip = (reason: string) => void;

/** Undefined when nothing of the proposal can be used. */
function project(field: CreativeFieldKey, current: unknown, data: unknown, skip: Skip): unknown {
  if (field === "asset_cards") return projectCard(current as ProjectDocument["asset_cards"], data, skip);
  if (field === "growth_curve") {
    return mergeGrowthCurves((current as ProjectDocument["growth_curve"]) ?? [], data, skip);
  }
  const schema = RECORD_FIELDS[field];
  if (!schema) {
    skip("该字段暂不支持 merge 投影（数组/条目字段需 per-entry 语义）");
    return undefined;
  }
  // The schema judges the merged record, not the fragment, so a fragment may omit required members
  // that are already stored.
  const merged = mergeKept(current, data);
  const checked = schema.safeParse(merged);
  if (!checked.success) {
    skip(`合并结果 schema 校验失败（${firstIssue(checked.error)}——merge 片段须与既有字段可合并）`);
    return undefined;
  }
  // Looks at the keys sent, not at the merged record, so a key counts even when its value is
  // empty, and keys that are already stored do not block a patch.
  const unknownKeys = field === "outline" ? Object.keys(data as object).filter((key) => !isOutlineKey(key)) : [];
  if (unknownKeys.length === 0) return merged;
  skip(
    `outline 补丁携带 schema 不认识的键（${unknownKeys.join("、")}）——为免这些内容被静默丢弃，本条补丁整条跳过。旧草稿键已改名（growth_curve→arc_design_notes、pacing_curve_text→pacing_design_notes）；请改用 schema 内字段名重发`,
  );
  return undefined;
}

const isOutlineKey = (key: string): boolean => Object.hasOwn(outlineV2Schema.shape, key);

/** Models know most cards by name alone, and take a person that they have not been shown for a new one. */
function cardNamed(cards: readonly AssetCard[], { id, name, type }: Record<string, unknown>): AssetCard | undefined {
  // A type in the patch limits the search to cards of that type, so a prop is not taken for a
  // character of the same name.
  const alike = namedCards(cards.filter((card) => type === undefined || card.type === type));
  // The name is tried first, then the id, which may itself hold a name.
  const found = [name, id].map((meant) => findNamed(alike, String(meant ?? "")).found).find(Boolean);
  // Goes back to the full card, as the search ran on what namedCards returned.
  return found && cards.find((card) => card.id === found.id);
}

function projectCard(cards: ProjectDocument["asset_cards"] = [], data: unknown, skip: Skip): unknown {
  const given = recordOf(data) ?? {};
  const { id } = given;
  if (!isFilledText(id)) {
    skip("补丁 data 缺 id（asset_cards merge 补丁须携带卡 id；新卡须给完整卡）");
    return undefined;
  }
  const sameId = cards.find((card) => card.id === id);
  const stored = sameId ?? cardNamed(cards, given);
  // A card found by name keeps its stored name, whatever spelling the patch used. If no card was
  // found, changes is not used and given is appended as a new card.
  const changes = sameId ? given : { ...given, name: stored?.name };
  // For card-new with the name and type of lin, the update is addressed to lin's id and no second
  // card appears.
  const projected = stored
    ? applyAssetCardActions(cards, [
        { op: "update_card", cardId: stored.id, patch: recordOf(mergeKept(stored, changes)) ?? {} },
      ])
    : [...cards, given];
  // Checks the whole list, which is where a new card without a type, such as { id: "sword", name:
  // "断剑" }, is refused.
  const checked = assetCardsSchema.safeParse(projected);
  if (checked.success) return checked.data;
  const hint = "update 须可合并进既有卡 / add 须是完整卡 id+type+name";
  skip(`卡投影 schema 校验失败（${firstIssue(checked.error)}——${hint}）`);
  return undefined;
}

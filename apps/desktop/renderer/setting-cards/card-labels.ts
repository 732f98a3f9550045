/*
 * Builds the translation keys of the setting page and looks each one up through the `t` that the
 * caller passes in. The key of a field depends on its path and, unless all types share that field,
 * on the card type as well. The other labels append their value to a fixed prefix.
 */
import type { AssetCardStatus, AssetCardTier, AssetCardType } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";
import type { CardGroupKey } from "./field-table";

const COMMON_GROUP_PATH_PREFIXES = ["narrative.", "writingCheatSheet.", "secrets.", "worldAndCanon."];
const BASE_FIELD_PATHS = ["summary", "tags", "sourceRefs", "firstAppearance"];

/** Fields that every card has share their texts; the others are called by their type. */
export function fieldI18nKey(type: AssetCardType, path: string): string {
  const name = path.replaceAll(".", "-");
  // The whole path becomes one segment of the key: "writingCheatSheet.vocabulary.verbs" ends as
  // `common.writingCheatSheet-vocabulary-verbs`, and "basics.age" of a character as
  // `character.basics-age`.
  if (COMMON_GROUP_PATH_PREFIXES.some((prefix) => path.startsWith(prefix))) return `settingPage.field.common.${name}`;
  return `settingPage.field.${BASE_FIELD_PATHS.includes(path) ? "base" : type}.${name}`;
}

export const labelFor = (type: AssetCardType, path: string, t: Lookup): string => t(fieldI18nKey(type, path));
export const groupLabelFor = (key: string, t: Lookup): string => t(`settingPage.group.${key}`);
export const typeLabelFor = (type: CardGroupKey, t: Lookup): string => t(`settingPage.type.${type}`);
export const statusLabelFor = (status: AssetCardStatus, t: Lookup): string => t(`settingPage.status.${status}`);
export const tierLabelFor = (tier: AssetCardTier, t: Lookup): string => t(`settingPage.tier.${tier}`);

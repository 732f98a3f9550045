import { assetCardTypeSchema, type WorldPatchAxis, type WorldSubjectRow } from "@tessary/shared-contracts";
import { nameOf } from "../locales/name-of";
import type { Lookup } from "../locales/translate";

type Named = Pick<WorldSubjectRow, "id" | "name">;

const KNOWN_SUBJECT_TYPES: readonly string[] = ["character", "group", "item", "faction", "quest", "entity"];
const CARD_TYPES: readonly string[] = assetCardTypeSchema.options;

/** An id begins with its subject's type. */
export const subjectDisplayName = ({ id, name }: Named): string => name || id.slice(id.indexOf(":") + 1);

export function subjectTypeLabel(type: string, t: Lookup): string {
  if (KNOWN_SUBJECT_TYPES.includes(type)) return t(`worldState.typeLabels.${type}`);
  return CARD_TYPES.includes(type) ? t(`settingPage.type.${type}`) : nameOf(type, t);
}

export const momentLabel = (moment: number, t: Lookup): string => t("worldState.moment", { t: moment });

export const axisLabel = (axis: WorldPatchAxis, t: Lookup): string => t(`worldState.axisLabels.${axis}`);

/** The name of a member of a recorded value; the member's own key where it has none. */
export function layerLabel(key: string, t: Lookup): string {
  const textKey = `worldState.valueLayers.${key}`;
  const label = t(textKey);
  return label === textKey ? key : label;
}

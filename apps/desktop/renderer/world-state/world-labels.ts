import {
  assetCardTypeSchema,
  parsePointer,
  type WorldPatch,
  type WorldPatchAxis,
  type WorldSubjectRow,
} from "@tessary/shared-contracts";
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
export const layerLabel = (key: string, t: Lookup): string => labelOf("valueLayers", key, t);

/** Where in a subject's state something stands: "/knows/账册下落" reads "知道 · 账册下落". */
export function placeLabel(pointer: string, t: Lookup): string {
  const [kind = "", ...names] = parsePointer(pointer) ?? [pointer];
  return [labelOf("places", kind, t), ...names].join(" · ");
}

export const operationLabel = (op: WorldPatch["op"], t: Lookup): string => t(`worldState.operations.${op}`);

function labelOf(group: string, key: string, t: Lookup): string {
  const textKey = `worldState.${group}.${key}`;
  const label = t(textKey);
  return label === textKey ? key : label;
}

/*
 * Holds what the address tab and the search tab share: the props through which they start an
 * import, and the field for choosing a category, whose hint names the medium and tier that come
 * with the choice.
 */
import {
  categoryToProvenanceDefaults,
  MATERIAL_ONLINE_CATEGORIES,
  type MaterialOnlineCategory,
} from "@tessary/shared-contracts";
import { Field } from "../kit/field";
import { Select } from "../kit/select";
import type { Lookup } from "../locales/translate";
import { mediumLabel } from "./provenance-vocabulary";

// What the two ways to a page have in common: its address, and a search.

export interface OnlineImportWayProps {
  busy: boolean;
  /**
   * onAccepted is called when a batch begins, not when it ends. The promise also resolves for a
   * refused batch, so it does not tell whether anything was imported.
   */
  runImportUrls: (urls: readonly string[], category: MaterialOnlineCategory, onAccepted?: () => void) => Promise<void>;
  t: Lookup;
}

interface CategoryFieldProps {
  category: MaterialOnlineCategory;
  onChoose: (category: MaterialOnlineCategory) => void;
  busy: boolean;
  t: Lookup;
}

export function CategoryField({ category, onChoose, busy, t }: CategoryFieldProps) {
  const { medium, tier } = categoryToProvenanceDefaults(category);
  // Worked out at each render, so the hint follows the chosen category.
  const prefilled = { medium: mediumLabel(medium, t), tier: t(`materials.tier.${tier}`) };
  return (
    <Field label={t("materials.online.categoryLabel")} hint={t("materials.online.categoryHint", prefilled)}>
      <Select
        value={category}
        disabled={busy}
        onValueChange={onChoose}
        options={MATERIAL_ONLINE_CATEGORIES.map((value) => ({
          value,
          label: t(`materials.online.category.${value}`),
        }))}
      />
    </Field>
  );
}

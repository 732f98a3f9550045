/*
 * Lets the author state medium and tier for each file of an import, and saves each choice as soon
 * as it is made. The outer component starts afresh for every new import, `Sources` holds the
 * choices of all rows, and a row sends its own choice to the store. A choice is shown at once, the
 * row is locked while it is saved, and a failure takes it back. Afterwards the open material's
 * details are loaded again, if the author is still where the saving began.
 */
import type { MaterialImportResult, MaterialProvenancePatch, MaterialTier } from "@tessary/shared-contracts";
import { useState } from "react";
import { Select } from "../kit/select";
import { WindowedRows } from "../kit/windowed-rows";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { sendAndTell } from "../shell/send-and-tell";
import { stillOpen } from "../store/project/still-open";
import { useAppStore } from "../store/use-app-store";
import styles from "./import-feedback.module.css";
import { MATERIAL_MEDIUM_OPTIONS, mediumLabel, TIER_OPTIONS } from "./provenance-vocabulary";

type ImportedItem = MaterialImportResult["imported"][number];

/** What the author has said of a material here. */
interface Source {
  /**
   * Empty means that nothing has been chosen, here as for the tier, and is also the value of the
   * "skip" option.
   */
  medium: string;
  tier: MaterialTier | "";
  /**
   * Locks both selects of the row, so that a row has one save under way at a time. Other rows stay
   * usable.
   */
  isSaving: boolean;
  isSaved: boolean;
}

const NOTHING_SAID: Source = { medium: "", tier: "", isSaving: false, isSaved: false };

/** Says where the files of an import come from, at once for each of them. All of it can be skipped. */
export function ImportSourcePicker({ items }: { items: readonly ImportedItem[] }) {
  // Lists are compared by identity, not content. Setting state while rendering makes React render
  // again at once, before the children see the new items with the old place.
  const [shown, setShown] = useState({ items, place: 0 });
  // What was chosen for one import says nothing of the next, even when it holds the same materials.
  if (shown.items !== items) setShown({ items, place: shown.place + 1 });
  // A material is patched by its id, so items without one are not offered. Putting the id back
  // after the check also gives it the type that `OfferedItem` asks for.
  const offered = items.flatMap(({ materialId, ...item }) => (materialId ? [{ ...item, materialId }] : []));
  // A new key makes React discard the old `Sources` together with every choice it held.
  return offered.length > 0 && <Sources key={shown.place} offered={offered} />;
}

type OfferedItem = ImportedItem & { materialId: string };

function Sources({ offered }: { offered: readonly OfferedItem[] }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  /** By the id of the material: a row out of sight keeps nothing itself. */
  const [sources, setSources] = useState<Readonly<Record<string, Source>>>({});
  // Builds on the latest state rather than on that of the render, because `save` calls it again
  // after waiting. If another row was changed meanwhile, that choice survives, and fields not
  // named in `said` keep their values.
  const change = (materialId: string, said: Partial<Source>) =>
    setSources((known) => ({ ...known, [materialId]: { ...(known[materialId] ?? NOTHING_SAID), ...said } }));
  const skip = { value: "", label: t("materials.import.source.skipMedium") };
  // The empty option comes first, so that a row without a choice has an entry to show.
  const mediums = [skip, ...MATERIAL_MEDIUM_OPTIONS.map((value) => ({ value, label: mediumLabel(value, t) }))];
  const tiers = [
    { value: "" as const, label: t("materials.import.source.skipTier") },
    ...TIER_OPTIONS.map((value) => ({ value, label: t(`materials.tier.${value}`) })),
  ];
  return (
    <>
      <p className={styles.hint}>{t("materials.import.source.title")}</p>
      <div className={styles.sources}>
        <WindowedRows
          rows={offered.map((item) => ({
            key: item.materialId,
            // Reads the choice from the shared record each time the row is drawn, so a row that
            // was scrolled away comes back with what was chosen in it.
            view: () => (
              <SourceRow
                {...item}
                source={sources[item.materialId] ?? NOTHING_SAID}
                onChange={(said) => change(item.materialId, said)}
                mediums={mediums}
                tiers={tiers}
                t={t}
              />
            ),
          }))}
        />
      </div>
    </>
  );
}

interface SourceRowProps extends OfferedItem {
  source: Source;
  onChange: (said: Partial<Source>) => void;
  mediums: { value: string; label: string }[];
  tiers: { value: MaterialTier | ""; label: string }[];
  t: Lookup;
}

function SourceRow({ materialId, name, relPath, source, onChange, mediums, tiers, t }: SourceRowProps) {
  const { medium, tier, isSaving, isSaved } = source;

  // `undo` holds only the field that was just chosen, so a failed save of the tier leaves the
  // medium as it is.
  async function save(patch: MaterialProvenancePatch, undo: Partial<Source>) {
    onChange({ isSaving: true });
    // What is open now is noted before the request, to be compared once the reply has come.
    const { patchMaterialProvenance, materialDetailId: openBefore } = useAppStore.getState();
    const isStillOpen = stillOpen(useAppStore.getState);
    const reply = await sendAndTell(
      () => patchMaterialProvenance(materialId, patch),
      "materials.import.sourceSaveFailed",
    );
    // One change both unlocks the row and records the outcome, so the row is never shown unlocked
    // with a failed choice still in it.
    onChange({ isSaving: false, ...(reply ? { isSaved: true } : undo) });
    if (!reply) return;
    // Below, the list shows all that is known of it, unless the author has opened something else since.
    const { materialDetailId, loadMaterialDetail } = useAppStore.getState();
    // Loads only if the same project is open and the detail on show has not changed since the save
    // began. Otherwise a late reply would replace what the author has opened meanwhile.
    if (isStillOpen() && materialDetailId === openBefore) void loadMaterialDetail(materialId);
  }
  return (
    <div className={styles.source}>
      <span title={relPath}>{name}</span>
      <Select
        aria-label={`${name} · ${t("materials.provenance.medium")}`}
        value={medium}
        options={mediums}
        disabled={isSaving}
        onValueChange={(chosen) => {
          // Shown before the save begins, so that the select does not fall back to its old value
          // while the request runs.
          onChange({ medium: chosen });
          // The "skip" option is empty and sends nothing; it changes only what this row shows.
          if (chosen) void save({ medium: chosen }, { medium: "" });
        }}
      />
      <Select
        aria-label={`${name} · ${t("materials.provenance.tier")}`}
        value={tier}
        options={tiers}
        disabled={isSaving}
        onValueChange={(chosen) => {
          onChange({ tier: chosen });
          if (chosen) void save({ tier: chosen }, { tier: "" });
        }}
      />
      <span className={styles.saved}>{isSaved && t("materials.import.source.saved")}</span>
    </div>
  );
}

import type { MaterialImportResult, MaterialProvenancePatch, MaterialTier } from "@tessary/shared-contracts";
import { useState } from "react";
import { RowsOnDemand } from "../kit/rows-on-demand";
import { Select } from "../kit/select";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { sendAndTell } from "../shell/send-and-tell";
import { stillOpen } from "../store/project/still-open";
import { useAppStore } from "../store/use-app-store";
import styles from "./import-feedback.module.css";
import { MATERIAL_MEDIUM_OPTIONS, mediumLabel, TIER_OPTIONS } from "./provenance-vocabulary";

type ImportedItem = MaterialImportResult["imported"][number];

/** Says where the files of an import come from, at once for each of them. All of it can be skipped. */
export function ImportSourcePicker({ items }: { items: readonly ImportedItem[] }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [shown, setShown] = useState({ items, place: 0 });
  // What was chosen for one import says nothing of the next, even when it holds the same materials.
  if (shown.items !== items) setShown({ items, place: shown.place + 1 });
  const offered = items.flatMap(({ materialId, ...item }) => (materialId ? [{ ...item, materialId }] : []));
  if (offered.length === 0) return null;
  const skip = { value: "", label: t("materials.import.source.skipMedium") };
  const mediums = [skip, ...MATERIAL_MEDIUM_OPTIONS.map((value) => ({ value, label: mediumLabel(value, t) }))];
  const tiers = [
    { value: "" as const, label: t("materials.import.source.skipTier") },
    ...TIER_OPTIONS.map((value) => ({ value, label: t(`materials.tier.${value}`) })),
  ];
  return (
    <>
      <p className={styles.hint}>{t("materials.import.source.title")}</p>
      <div className={styles.sources}>
        <RowsOnDemand
          rows={offered.map((item) => ({
            key: `${shown.place} ${item.materialId}`,
            view: () => <SourceRow {...item} mediums={mediums} tiers={tiers} t={t} />,
          }))}
        />
      </div>
    </>
  );
}

interface SourceRowProps {
  materialId: string;
  name: string;
  relPath: string;
  mediums: { value: string; label: string }[];
  tiers: { value: MaterialTier | ""; label: string }[];
  t: Lookup;
}

function SourceRow({ materialId, name, relPath, mediums, tiers, t }: SourceRowProps) {
  const [medium, setMedium] = useState("");
  const [tier, setTier] = useState<MaterialTier | "">("");
  const [isSaving, setIsSaving] = useState(false);
  const [isSaved, setIsSaved] = useState(false);

  async function save(patch: MaterialProvenancePatch, undo: () => void) {
    setIsSaving(true);
    const { patchMaterialProvenance, materialDetailId: openBefore } = useAppStore.getState();
    const isStillOpen = stillOpen(useAppStore.getState);
    const reply = await sendAndTell(
      () => patchMaterialProvenance(materialId, patch),
      "materials.import.sourceSaveFailed",
    );
    setIsSaving(false);
    if (!reply) {
      undo();
      return;
    }
    setIsSaved(true);
    // Below, the list shows all that is known of it, unless the author has opened something else since.
    const { materialDetailId, loadMaterialDetail } = useAppStore.getState();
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
          setMedium(chosen);
          if (chosen) void save({ medium: chosen }, () => setMedium(""));
        }}
      />
      <Select
        aria-label={`${name} · ${t("materials.provenance.tier")}`}
        value={tier}
        options={tiers}
        disabled={isSaving}
        onValueChange={(chosen) => {
          setTier(chosen);
          if (chosen) void save({ tier: chosen }, () => setTier(""));
        }}
      />
      <span className={styles.saved}>{isSaved && t("materials.import.source.saved")}</span>
    </div>
  );
}

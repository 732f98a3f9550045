/*
 * Sets how many days of usage are kept and clears the ledger on request. The two actions are
 * separate: the section's button asks for confirmation and then clears through the desktop bridge,
 * while RetentionField saves a number through the preferences. Each has its own busy flag, reports
 * failure as a toast, and calls onChanged only after success, so the parent can load the figures
 * again.
 */
import { clampUsageRetentionDays, USAGE_RETENTION_DAYS_MAX, USAGE_RETENTION_DAYS_MIN } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { useCommittedField } from "../../kit/committed-field";
import { NumberInput } from "../../kit/number-input";
import type { Lookup } from "../../locales/translate";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { changePreferences } from "../../store/user-preferences/change-preferences";
import { SettingsHeader } from "../controls/settings-header";
import styles from "./usage-page.module.css";

interface RetentionSectionProps {
  retentionDays: number;
  /** The ledger holds less than before. */
  onChanged: () => void;
  t: Lookup;
}

/** How long the ledger keeps its records. */
export function RetentionSection({ retentionDays, onChanged, t }: RetentionSectionProps) {
  const [isClearing, setIsClearing] = useState(false);

  async function clear() {
    const isConfirmed = await requestConfirm({
      title: t("usagePanel.clearConfirmTitle"),
      message: t("usagePanel.clearConfirmBody"),
      confirmLabel: t("usagePanel.clear"),
      variant: "danger",
    });
    if (!isConfirmed) return;
    setIsClearing(true);
    // A rejected call becomes undefined, so it takes the same failure branch as a reply that is
    // not ok. The busy flag is therefore cleared in both cases.
    const reply = await useAppStore.desktop.usageClear().catch(() => undefined);
    setIsClearing(false);
    const { showToast } = useToastStore.getState();
    if (reply?.ok) {
      showToast(t("usagePanel.clearDone", { n: reply.deleted }), "success");
      onChanged();
    } else {
      showToast(t("usagePanel.clearFailed"), "error");
    }
  }

  return (
    <section aria-label={t("usagePanel.retention")}>
      <SettingsHeader
        title={t("usagePanel.retention")}
        actions={
          <Button danger icon="delete_forever" busy={isClearing} onClick={() => void clear()}>
            {t("usagePanel.clear")}
          </Button>
        }
      />
      <RetentionField retentionDays={retentionDays} onChanged={onChanged} t={t} />
      <p className={styles.hint}>{t("usagePanel.retentionHint")}</p>
    </section>
  );
}

function RetentionField({ retentionDays, onChanged, t }: RetentionSectionProps) {
  const [isSaving, setIsSaving] = useState(false);
  const field = useCommittedField({
    stored: String(retentionDays),
    // Compares the rounded and clamped days, not the text. With 30 stored and within the bounds,
    // "30.4" reads as 30 and nothing is saved.
    commit(text) {
      const days = readDays(text);
      if (days !== undefined && days !== retentionDays) return save(days);
    },
  });

  // Failures end here as a toast, so the promise does not reject for them and the field is enabled
  // again either way.
  async function save(usageRetentionDays: number) {
    setIsSaving(true);
    try {
      await changePreferences(useAppStore.desktop, { usageRetentionDays });
      onChanged();
    } catch (error) {
      console.warn("[usage] the retention was not saved:", error);
      useToastStore.getState().showToast(t("usagePanel.retentionSaveFailed"), "error");
    }
    setIsSaving(false);
  }

  // The warning judges the number as typed, before readDays rounds and clamps it. A number outside
  // the bounds is therefore warned about while typing, although a commit would save the nearest
  // bound.
  const days = Number(field.value);
  const isOutside = days < USAGE_RETENTION_DAYS_MIN || days > USAGE_RETENTION_DAYS_MAX;
  // Decides before isOutside does: blank text gives Number 0 and could look like a range problem,
  // and NaN fails both comparisons and would give no warning at all.
  const isNumber = readDays(field.value) !== undefined;
  const warning = isNumber ? isOutside && "retentionRangeWarn" : "retentionInvalidWarn";
  return (
    <div className={styles.fields}>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the input is its control */}
      <label>
        {t("usagePanel.retentionLabel")}
        <NumberInput
          {...field}
          min={USAGE_RETENTION_DAYS_MIN}
          max={USAGE_RETENTION_DAYS_MAX}
          step={1}
          disabled={isSaving}
        />
        {t("usagePanel.retentionUnit")}
      </label>
      {warning && (
        <p role="status" className={styles.warning}>
          {t(`usagePanel.${warning}`)}
        </p>
      )}
    </div>
  );
}

/** Whole days within the bounds; undefined for what is no number. */
const readDays = (text: string): number | undefined =>
  text.trim() === "" || !Number.isFinite(Number(text)) ? undefined : clampUsageRetentionDays(Math.round(Number(text)));

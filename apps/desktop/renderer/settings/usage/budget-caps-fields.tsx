import { type FocusEvent, useEffect, useRef, useState } from "react";
import { NumberInput } from "../../kit/number-input";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { changePreferences } from "../../store/user-preferences/change-preferences";
import { type BudgetCaps, type CapsProblem, capsProblem, readCaps, sameCaps, typedCaps } from "./budget-caps";
import styles from "./usage-page.module.css";

interface BudgetCapsFieldsProps extends BudgetCaps {
  onSaved: () => void;
  t: Lookup;
}

const WARNING_KEYS: Record<CapsProblem, string> = {
  invalid: "usagePanel.budgetInvalidWarn",
  nonPositive: "usagePanel.budgetPositiveWarn",
  crossed: "usagePanel.budgetSoftRangeWarn",
};

/** Both lines are saved together when either field is left. */
export function BudgetCapsFields({ softCny, hardCny, onSaved, t }: BudgetCapsFieldsProps) {
  const [typed, setTyped] = useState(() => typedCaps({ softCny, hardCny }));
  const [hasFocus, setHasFocus] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  /** What was stored when the fields last took or saved it. */
  const synced = useRef<BudgetCaps>({ softCny, hardCny });
  /** After a save, the page still tells the former lines for a moment: only news are taken over. */
  const told = useRef<BudgetCaps>({ softCny, hardCny });
  /** Where the author went while the fields could not take the focus. */
  const nextField = useRef<HTMLElement | null>(null);

  useEffect(() => {
    const stored = { softCny, hardCny };
    if (hasFocus || sameCaps(stored, told.current)) return;
    told.current = stored;
    if (sameCaps(stored, synced.current)) return;
    synced.current = stored;
    setTyped(typedCaps(stored));
  }, [hasFocus, softCny, hardCny]);
  useEffect(() => {
    if (isSaving) return;
    if (document.activeElement === document.body || !document.activeElement) nextField.current?.focus();
    nextField.current = null;
  }, [isSaving]);

  const problem = capsProblem(typed);

  async function leave({ relatedTarget }: FocusEvent<HTMLElement>) {
    // A field that is disabled loses its focus: the author has not left it.
    if (isSaving) return;
    setHasFocus(false);
    if (problem === "crossed") return;
    if (problem) return setTyped(typedCaps(synced.current));
    const caps = readCaps(typed);
    if (sameCaps(caps, synced.current)) return;
    nextField.current = relatedTarget instanceof HTMLInputElement ? relatedTarget : null;
    setIsSaving(true);
    try {
      await changePreferences(useAppStore.desktop, { budgetSoftCny: caps.softCny, budgetHardCny: caps.hardCny });
      synced.current = caps;
      onSaved();
    } catch (error) {
      console.warn("[usage] the budget was not saved:", error);
      useToastStore.getState().showToast(t("usagePanel.budgetSaveFailed"), "error");
    }
    setIsSaving(false);
  }

  const field = (line: "soft" | "hard", label: string) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the input is its control
    <label>
      {label}
      <NumberInput
        min={0}
        step={1}
        value={typed[line]}
        disabled={isSaving}
        aria-invalid={problem !== undefined}
        onValueChange={(text) => setTyped((now) => ({ ...now, [line]: text }))}
        onFocus={() => setHasFocus(true)}
        onBlur={(event) => void leave(event)}
      />
      {t("usagePanel.budgetUnit")}
    </label>
  );
  return (
    <div className={styles.fields}>
      {field("soft", t("usagePanel.budgetSoftLabel"))}
      {field("hard", t("usagePanel.budgetHardLabel"))}
      {problem && (
        <p role={problem === "crossed" ? "alert" : "status"} className={styles.warning}>
          {t(WARNING_KEYS[problem])}
        </p>
      )}
    </div>
  );
}

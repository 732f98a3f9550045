/*
 * Shows the month's spending against the budget lines, with the fields that set them below. The
 * budget comes in as a prop: BudgetState draws it as a chip and one bar for each line that is set,
 * and a hint stands in while there is none. The fields are drawn in both cases, so a first line
 * can be entered, and they report a save through onSaved.
 */
import type { BudgetStatus } from "@tessary/shared-contracts";
import { Progress } from "../../kit/progress";
import type { Lookup } from "../../locales/translate";
import { SettingsHeader } from "../controls/settings-header";
import { StateChip, type StateTone } from "../controls/state-chip";
import { BudgetCapsFields } from "./budget-caps-fields";
import { formatCost } from "./usage-formats";
import styles from "./usage-page.module.css";

interface BudgetSectionProps {
  /** Missing while no line is set. */
  budget: BudgetStatus | undefined;
  onSaved: () => void;
  t: Lookup;
}

/**
 * The satisfies clause makes a new budget state a type error until it has a tone and a label here.
 */
const STATES = {
  ok: { tone: "positive", labelKey: "usagePanel.budgetStateOk" },
  soft: { tone: "warning", labelKey: "usagePanel.budgetStateSoft" },
  hard: { tone: "error", labelKey: "usagePanel.budgetStateHard" },
} satisfies Record<BudgetStatus["state"], { tone: StateTone; labelKey: string }>;

/** What the month may cost: a soft line that warns, and a hard one that stops further calls. */
export function BudgetSection({ budget, onSaved, t }: BudgetSectionProps) {
  return (
    <section aria-label={t("usagePanel.budget")}>
      <SettingsHeader title={t("usagePanel.budget")} />
      {budget ? <BudgetState budget={budget} t={t} /> : <p className={styles.hint}>{t("usagePanel.budgetNotSet")}</p>}
      <BudgetCapsFields softCny={budget?.softCny} hardCny={budget?.hardCny} onSaved={onSaved} t={t} />
      <p className={styles.hint}>{t("usagePanel.budgetHint")}</p>
    </section>
  );
}

/**
 * In state "hard" both bars are marked, the soft one as "soft" and the hard one as "hard"; in
 * state "soft" only the soft bar is. A line that is not set has no bar, whatever the state.
 */
function BudgetState({ budget, t }: { budget: BudgetStatus; t: Lookup }) {
  const { state, softCny, hardCny, monthSpentCny: spent } = budget;
  const { tone, labelKey } = STATES[state];
  return (
    <div className={styles.budget}>
      <p>
        <StateChip tone={tone}>{t(labelKey)}</StateChip>
        {t("usagePanel.budgetMonthSpent", { amount: formatCost(spent) })}
      </p>
      {softCny !== undefined && (
        <BudgetBar
          label={t("usagePanel.budgetSoftLine")}
          spent={spent}
          cap={softCny}
          crossed={state === "ok" ? undefined : "soft"}
          t={t}
        />
      )}
      {hardCny !== undefined && (
        <BudgetBar
          label={t("usagePanel.budgetHardLine")}
          spent={spent}
          cap={hardCny}
          crossed={state === "hard" ? "hard" : undefined}
          t={t}
        />
      )}
      {budget.windowTruncated && (
        <p role="status" className={styles.warning}>
          {t("usagePanel.budgetTruncatedNote")}
        </p>
      )}
    </div>
  );
}

interface BudgetBarProps {
  label: string;
  spent: number;
  cap: number;
  /** Which line was crossed: it gives the colour. */
  crossed: "soft" | "hard" | undefined;
  t: Lookup;
}

/**
 * Progress gets a share, not a percentage: 120 spent of a cap of 100 gives 1.2. The cap must not
 * be zero, which the fields ensure by refusing lines that are not positive.
 */
const BudgetBar = ({ label, spent, cap, crossed, t }: BudgetBarProps) => (
  <div className={styles.bar} data-crossed={crossed}>
    {label}
    <Progress value={spent / cap} aria-label={label} />
    <span>{t("usagePanel.budgetOf", { spent: formatCost(spent), cap: formatCost(cap) })}</span>
  </div>
);

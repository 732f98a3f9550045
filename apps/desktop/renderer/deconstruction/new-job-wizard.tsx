/*
 * Leads the author through two steps in one dialog: a form for material, tier, dimensions, review
 * gates and budget, then the estimated cost of the job made from it. The form lives in local
 * state, and `created` decides which step is drawn. `create` checks the budget, saves the material
 * texts, asks the store for the job and keeps its estimate; `start` can be reached only after
 * that, since it needs the new job's id. Failures are told as messages, and a failed creation
 * leaves the form as it was.
 */
import type { DeconTier } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../kit/button";
import { FilterChip } from "../kit/chip";
import { Field } from "../kit/field";
import { IconButton } from "../kit/icon-button";
import { useI18n } from "../locales/use-i18n";
import { saveDerivedTexts } from "../material-library/save-derived-texts";
import { useMaterialPool } from "../material-library/use-material-pool";
import { PageDialog } from "../shell/dialogs/page-dialog";
import { formatCount } from "../shell/format-count";
import { sendAndTell } from "../shell/send-and-tell";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { BudgetInput } from "./budget-input";
import { CostEstimate } from "./cost-estimate";
import { DimensionChoice } from "./dimension-choice";
import { type DeconEstimateRow, deconEstimateRows } from "./estimate-rows";
import {
  deconDeepPrefilledDimensions,
  deconDimensionSelectionIsValid,
  deconEligibleMaterials,
  parseDeconBudgetInput,
} from "./job-rules";
import { MaterialChoice } from "./material-choice";
import styles from "./new-job-wizard.module.css";
import { TierChoice } from "./tier-choice";

/**
 * The part of the reply that the second step needs: the id to start and the figures to show.
 */
interface CreatedJob {
  jobId: string;
  totalTokens: number;
  rows: readonly DeconEstimateRow[];
}

/** Makes a job and shows what it will cost, before anything is spent. */
export function DeconNewJobWizard({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { pool } = useMaterialPool();
  // Holds the last pick even if the pool no longer offers it. The lookup below decides on each
  // render whether it still counts; if not, the select gets "" and creating is blocked.
  const [materialId, setMaterialId] = useState("");
  const [tier, setTier] = useState<DeconTier>("coarse");
  const [dimensions, setDimensions] = useState<string[]>([]);
  const [reviewGates, setReviewGates] = useState(true);
  // Kept as typed and parsed when the author presses create, so half-typed text such as "1e"
  // brings no complaint.
  const [budgetInput, setBudgetInput] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const [created, setCreated] = useState<CreatedJob>();

  // Stays null while the pool is not there, which `MaterialChoice` shows as loading.
  const materials = pool && deconEligibleMaterials(pool);
  // The material chosen may belong to a project that is no longer open.
  const material = materials?.eligible.find((eligible) => eligible.materialId === materialId);
  // The budget has no part in this: a bad one leaves the button enabled, and pressing it explains
  // what is wrong.
  const canCreate = !isBusy && material !== undefined && deconDimensionSelectionIsValid(tier, dimensions);

  function chooseTier(next: DeconTier) {
    // Without this, pressing the current tier again would throw away the dimensions already
    // picked.
    if (next === tier) return;
    setTier(next);
    // A choice made for one tier may be invalid in another, so it is replaced. "deep" starts
    // complete and "coarse" is valid when empty, while "fine" cannot be created until a craft
    // dimension is picked.
    setDimensions(next === "deep" ? deconDeepPrefilledDimensions() : []);
  }

  async function create() {
    const parsed = parseDeconBudgetInput(budgetInput);
    // Leaves before the dialog turns busy. Treating unreadable text as an empty field would create
    // a job without a cap.
    if (!parsed.ok) {
      tellAuthor(useAppStore, "warning", `decon.wizard.${parsed.reason === "nan" ? "budgetNaN" : "budgetInvalid"}`);
      return;
    }
    // Disables the button for the whole save and request, so a second press cannot create a second
    // job.
    setIsBusy(true);
    const reply = await sendAndTell(async () => {
      // The job would go stale with the next save of the text.
      await saveDerivedTexts();
      // Reached only once the save has succeeded. A null budget leaves the key out altogether, and
      // a fraction is rounded to whole tokens: 1500.7 is sent as 1501.
      return useAppStore.getState().createDeconJob({
        materialId,
        tier,
        dimensions,
        reviewCheckpoints: reviewGates,
        ...(parsed.budget !== null && { budget: { totalTokens: Math.round(parsed.budget) } }),
      });
    }, "decon.wizard.createFailed");
    // Released before the reply is looked at, so the author can try again after a failure.
    setIsBusy(false);
    if (!reply) return;
    const { job, estimate, inheritedP1 } = reply;
    const { totalTokens } = estimate;
    // Setting this replaces the form with the estimate and the create button with the start
    // button.
    setCreated({ jobId: job.jobId, totalTokens, rows: deconEstimateRows(estimate, inheritedP1) });
  }

  async function start(jobId: string) {
    // The dialog closes at once and does not wait for the start. The outcome is told through the
    // store, which outlives this component.
    onClose();
    const reply = await sendAndTell(() => useAppStore.getState().startDeconJob(jobId), "decon.toast.startFailed");
    if (reply) tellAuthor(useAppStore, "success", reply.noop ? "decon.toast.startNoop" : "decon.toast.started");
  }

  return (
    <PageDialog title={t("decon.wizard.title")} onEscape={onClose} className={styles.wizard}>
      <header>
        <h2>{t("decon.wizard.title")}</h2>
        <IconButton icon="close" label={t("decon.wizard.cancel")} onClick={onClose} />
      </header>
      {created ? (
        <CostEstimate rows={created.rows} t={t} />
      ) : (
        <>
          <MaterialChoice materials={materials} value={material ? materialId : ""} onChoose={setMaterialId} t={t} />
          <TierChoice tier={tier} onChoose={chooseTier} t={t} />
          <DimensionChoice tier={tier} selected={dimensions} onChange={setDimensions} t={t} />
          <fieldset>
            <legend>{t("decon.wizard.reviewGates")}</legend>
            <FilterChip pressed={reviewGates} onPress={() => setReviewGates(!reviewGates)}>
              {t(reviewGates ? "decon.wizard.gatesOn" : "decon.wizard.gatesOff")}
            </FilterChip>
          </fieldset>
          <Field label={t("decon.wizard.budget")}>
            <BudgetInput
              placeholder={t("decon.wizard.budgetPlaceholder")}
              value={budgetInput}
              onValueChange={setBudgetInput}
            />
          </Field>
        </>
      )}
      <footer>
        {created && <b>{t("decon.wizard.estimateTotal", { tokens: formatCount(created.totalTokens) })}</b>}
        <Button onClick={onClose}>{t("decon.wizard.cancel")}</Button>
        {created ? (
          <Button primary onClick={() => void start(created.jobId)}>
            {t("decon.wizard.start")}
          </Button>
        ) : (
          <Button primary busy={isBusy} disabled={!canCreate} onClick={() => void create()}>
            {t("decon.wizard.create")}
          </Button>
        )}
      </footer>
    </PageDialog>
  );
}

/*
 * Shows the title, tier, status and cost of a job, and the buttons that fit its state. What is
 * offered is worked out on each render from the status, the review that the job waits for and
 * whether its text has changed. A capped job can also be started with a new budget, typed into a
 * form that opens below the header. The buttons call the shared job actions, whose lock keeps two
 * from running at once.
 */
import type { DeconJobDetail, DeconJobStatus } from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { Badge } from "../../kit/badge";
import { Button, type ButtonProps } from "../../kit/button";
import { Field } from "../../kit/field";
import type { Lookup } from "../../locales/translate";
import { formatCount } from "../../shell/format-count";
import { BudgetInput } from "../budget-input";
import { parseDeconBudgetInput } from "../job-rules";
import { JobStatus } from "../job-status";
import { deconChapterUnitLabel, deconTierLabelKey, deconUnitLabelText } from "../pass-labels";
import { deconResumeNextChapter } from "../pass-progress";
import type { JobActions } from "./job-actions";
import styles from "./job-panel.module.css";

interface JobHeaderProps {
  jobId: string;
  /** Until it has come, the job can only be deleted. */
  detail: DeconJobDetail | null;
  title: string;
  actions: JobActions;
  t: Lookup;
}

/**
 * A running job is not among them, so starting and pausing are not offered together.
 */
const STARTABLE: readonly DeconJobStatus[] = ["pending", "paused", "capped", "failed", "stale"];

export function JobHeader({ jobId, detail, title, actions, t }: JobHeaderProps) {
  // Without a detail these are undefined, which switches off the buttons that depend on a status
  // and leaves the one for deleting.
  const { job, passStates, chapterLabels } = detail ?? {};
  const [isBudgetOpen, setIsBudgetOpen] = useState(false);
  const [budget, setBudget] = useState("");
  const nextChapter = useMemo(() => deconResumeNextChapter(passStates ?? []), [passStates]);
  const status = job?.status;
  // It would not go on with another text than the one that it has read.
  const isTextChanged = detail?.freshReason === "stale";
  // A job that waits for a review goes on by approval and not from here. A changed text rules out
  // a start whatever the status; rerunning is offered in its place.
  const canStart = !isTextChanged && !job?.waitsFor && status !== undefined && STARTABLE.includes(status);
  const takesBudget = canStart && status === "capped";
  // Tied to the status, so the form goes when the job is no longer capped, even if it was left
  // open.
  const asksForBudget = isBudgetOpen && takesBudget;

  // A pending job is started; a paused, capped or stale one is resumed. After a failure the button
  // names the chapter where work goes on, if there is one.
  function startText(): string {
    if (status === "pending") return t("decon.wizard.start");
    if (status !== "failed") return t("decon.action.resume");
    if (nextChapter === null) return t("decon.action.resumeDecon");
    const chapter = deconUnitLabelText(deconChapterUnitLabel(nextChapter, chapterLabels), t);
    return t("decon.action.resumeFromChapter", { chapter });
  }
  function applyBudget() {
    const parsed = parseDeconBudgetInput(budget);
    // Input that does not parse, or that gives no budget, leaves the form open with what was
    // typed.
    if (!parsed.ok || parsed.budget === null) return;
    // The budget is sent as a whole number: 1500.4 becomes 1500. The form closes if the action has
    // begun; when another is under way it stays open, and the input is not lost.
    if (actions.startWithBudget(jobId, Math.round(parsed.budget))) setIsBudgetOpen(false);
  }
  // The look is spread first, so it cannot override the busy state or the click.
  const action = (label: string, onClick: () => unknown, look: ButtonProps = {}) => (
    <Button {...look} disabled={actions.isBusy} onClick={() => void onClick()}>
      {label}
    </Button>
  );
  // At most one button is primary at a time. For a capped job that is the one for a new budget,
  // and once the form is open, its submit button; plain resuming stays secondary there.
  return (
    <>
      <header className={styles.header}>
        <h2>{title}</h2>
        {job && (
          <>
            <Badge>{t(deconTierLabelKey(job.tier))}</Badge>
            <JobStatus job={job} t={t} />
            <Badge tone="settled">{t("decon.costLabel", { tokens: formatCount(job.cost.totalTokens) })}</Badge>
          </>
        )}
        <div className={styles.actions}>
          {status === "running" && action(t("decon.action.pause"), () => actions.pause(jobId))}
          {canStart && action(startText(), () => actions.start(jobId), { primary: status !== "capped" })}
          {takesBudget &&
            action(t("decon.action.resumeWithBudget"), () => setIsBudgetOpen(!isBudgetOpen), {
              primary: !isBudgetOpen,
              "aria-expanded": isBudgetOpen,
            })}
          {isTextChanged &&
            action(t("decon.action.confirmRerun"), () => actions.confirmRerun(jobId), { primary: status === "stale" })}
          <span className={styles.apart}>
            {(status === "running" || status === "paused") &&
              action(t("decon.action.cancel"), () => actions.cancel(jobId), { quiet: true })}
            {action(t("decon.action.delete"), () => actions.remove(jobId), { quiet: true, danger: true })}
          </span>
        </div>
      </header>
      {asksForBudget && (
        <form
          className={styles.budget}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            applyBudget();
          }}
        >
          <Field label={t("decon.budgetPrompt")}>
            <BudgetInput value={budget} onValueChange={setBudget} />
          </Field>
          <Button primary type="submit">
            {t("decon.budgetApply")}
          </Button>
        </form>
      )}
    </>
  );
}

/*
 * Bundles what the author can do with a job, and tells how it went. Actions go through one lock,
 * so a second one is refused while the first is under way. Rerunning and deleting ask first and
 * take the lock after the answer. Requests are sent through a shared helper that is given the text
 * for a failure; some actions add a notice of success.
 */
import type { DeconReviewCheckpoint } from "@tessary/shared-contracts";
import { useMemo, useRef, useState } from "react";
import { translate } from "../../locales/translate";
import { saveDerivedTexts } from "../../material-library/save-derived-texts";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { sendAndTell } from "../../shell/send-and-tell";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";

const FAILED = "decon.toast.transitionFailed";
const tellSuccess = (key: string) => tellAuthor(useAppStore, "success", key);

/** What the author can do with a job. One thing at a time: while it is under way, the others do nothing. */
export function useJobActions() {
  const [isBusy, setIsBusy] = useState(false);
  // State changes show at the next render, so two quick clicks could both find isBusy false. The
  // ref changes at once and is the real lock; isBusy is there for the buttons.
  const underWay = useRef(false);

  // Made once: the functions use a ref, a state setter and the store's getter, none of which go
  // stale, so their identity can stay the same between renders.
  const actions = useMemo(() => {
    const store = useAppStore.getState;
    /** Says whether the action has begun. */
    function run(action: () => Promise<unknown>): boolean {
      if (underWay.current) return false;
      underWay.current = true;
      setIsBusy(true);
      // Released in finally, so that a failed action does not leave the panel locked.
      void action().finally(() => {
        underWay.current = false;
        setIsBusy(false);
      });
      // True means begun and not succeeded; the promise is still running.
      return true;
    }

    return {
      start: (jobId: string) =>
        run(async () => {
          const reply = await sendAndTell(() => store().startDeconJob(jobId), FAILED);
          // A start that changed nothing is a success too, but is told in other words.
          if (reply) tellSuccess(reply.noop ? "decon.toast.startNoop" : "decon.toast.started");
        }),
      /** Replaces the whole budget. */
      startWithBudget: (jobId: string, totalTokens: number) =>
        run(() => sendAndTell(() => store().startDeconJob(jobId, { totalTokens }), FAILED)),
      // Pausing and cancelling add no notice of success here.
      pause: (jobId: string) => run(() => sendAndTell(() => store().pauseDeconJob(jobId), FAILED)),
      cancel: (jobId: string) => run(() => sendAndTell(() => store().cancelDeconJob(jobId), FAILED)),
      /** The job goes on by itself. */
      approve: (jobId: string, checkpoint: DeconReviewCheckpoint) =>
        run(async () => {
          const approve = () => store().approveDeconReview(jobId, checkpoint);
          if (await sendAndTell(approve, "decon.toast.gateApproveFailed")) tellSuccess("decon.toast.gateApproved");
        }),
      async confirmRerun(jobId: string) {
        // The lock is not held while the question is open. If another action has begun by the time
        // of the answer, run refuses and nothing is rerun.
        if (await isSureTo("rerun")) run(() => rerunJob(jobId));
      },
      async remove(jobId: string) {
        if (await isSureTo("delete")) run(() => removeJob(jobId));
      },
    };
  }, []);
  return { isBusy, ...actions };
}

export type JobActions = ReturnType<typeof useJobActions>;

/** Asks before results go that were paid for. */
function isSureTo(action: "rerun" | "delete"): Promise<boolean> {
  // Builds keys such as decon.rerunConfirmTitle, in the language that is set when the question is
  // asked.
  const t = (part: string) => translate(useAppStore.getState().resolvedLocale, `decon.${action}Confirm${part}`);
  return requestConfirm({ title: t("Title"), message: t("Message"), confirmLabel: t("Label"), variant: "danger" });
}

async function rerunJob(jobId: string) {
  // Saving is inside the function that is sent, so a failure to save stops the rerun.
  const reply = await sendAndTell(async () => {
    // What is saved later would make the new results old again.
    await saveDerivedTexts();
    return useAppStore.getState().confirmRerunDecon(jobId);
  }, "decon.toast.confirmRerunFailed");
  if (reply) tellSuccess("decon.toast.confirmRerunStarted");
}

async function removeJob(jobId: string) {
  const reply = await sendAndTell(async () => {
    const answer = await useAppStore.getState().deleteDeconJob(jobId);
    // A refusal comes as an answer and not as an exception, so it is told here, with the error
    // where the message is empty.
    if (!answer.ok) {
      tellAuthor(useAppStore, "error", "decon.toast.deleteFailed", { message: answer.message || answer.error });
    }
    return answer;
  }, FAILED);
  if (reply) tellSuccess("decon.toast.deleted");
}

/*
 * Opens a dialog while the store holds a request, counts the pasted passage, and sends passage and
 * notes as one message. The typed text lives in the store's draft and not in the component, so it
 * does not depend on the dialog staying mounted; only the marker error is local. Sending takes
 * three steps: build the message, have it accepted, then clear draft and request.
 */
import { buildStyleInputMessage, countCodePoints } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Dialog, DialogText } from "../../kit/dialog";
import { Field } from "../../kit/field";
import { Notice } from "../../kit/notice";
import { TextArea } from "../../kit/text-area";
import { useI18n } from "../../locales/use-i18n";
import type { StyleInputDraft } from "../../store/style-input/style-input-slice";
import { useAppStore } from "../../store/use-app-store";
import styles from "./style-input-dialog.module.css";

/** A shorter sample shows no style. White space does not count. */
const STYLE_INPUT_MIN_CHARS = 300;

/** Collects a passage whose style the leader is to study, and sends it as the author's next message. */
export function StyleInputDialog() {
  // `OpenDialog` is mounted only while there is a request, so its marker error starts out unset
  // each time.
  const request = useAppStore((state) => state.pendingStyleInput);
  return request && <OpenDialog prompt={request.prompt} />;
}

function OpenDialog({ prompt }: { prompt: string | undefined }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { fragment, notes } = useAppStore((state) => state.styleInputDraft);
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  // Read without subscribing: these are actions to call, and nothing shown depends on them.
  const { clearStyleInput, clearStyleInputDraft, setStyleInputDraft, sendAgentMessage } = useAppStore.getState();
  const [hasMarkerLine, setHasMarkerLine] = useState(false);
  // 299 letters spread over twenty lines count as 299 and are still one short of the 300 needed.
  const count = countCodePoints(fragment.replace(/\s+/g, ""));
  // This alone blocks sending. The warning beside the count also needs `count > 0`, so an empty
  // field is not complained about.
  const isTooShort = count < STYLE_INPUT_MIN_CHARS;

  const write = (patch: Partial<StyleInputDraft>) => {
    setStyleInputDraft(patch);
    // The error also disables the send button, so an edit to either field has to lift it, or the
    // author could not try again.
    setHasMarkerLine(false);
  };

  async function submit() {
    const message = messageOf({ fragment, notes });
    // Nothing is sent in this case, and the draft stays as it is for the author to correct.
    if (message === undefined) {
      setHasMarkerLine(true);
    } else if (await sendAgentMessage(message)) {
      // Reached only when the message was accepted; after a refusal both the text and the dialog
      // remain. Cancelling calls `clearStyleInput` without this step.
      clearStyleInputDraft();
      clearStyleInput();
    }
  }

  return (
    <Dialog
      open
      onClose={clearStyleInput}
      title={t("agent.styleInputTitle")}
      closeLabel={t("agent.cancel")}
      className={styles.dialog}
      footer={
        <>
          {isRunning && <span className={styles.busy}>{t("agent.styleInputBusy")}</span>}
          <Button onClick={clearStyleInput}>{t("agent.cancel")}</Button>
          <Button primary disabled={isTooShort || isRunning || hasMarkerLine} onClick={submit}>
            {t("agent.styleInputSubmit")}
          </Button>
        </>
      }
    >
      <DialogText>{prompt || t("agent.styleInputHint")}</DialogText>
      <Field
        label={t("agent.styleInputFragmentLabel")}
        hint={
          <>
            {t("agent.styleInputCount", { count })}
            {count > 0 && isTooShort && <span className={styles.short}>{t("agent.styleInputTooShort")}</span>}
          </>
        }
      >
        <TextArea
          rows={12}
          placeholder={t("agent.styleInputFragmentPlaceholder")}
          value={fragment}
          onValueChange={(text) => write({ fragment: text })}
        />
      </Field>
      <Field label={t("agent.styleInputNotesLabel")}>
        <TextArea
          rows={2}
          placeholder={t("agent.styleInputNotesPlaceholder")}
          value={notes}
          onValueChange={(text) => write({ notes: text })}
        />
      </Field>
      {hasMarkerLine && (
        <Notice tone="danger" role="alert">
          {t("agent.styleInputMarkerError")}
        </Notice>
      )}
    </Dialog>
  );
}

/** None when a line of it would be read as a mark between fragment and notes. */
function messageOf({ fragment, notes }: StyleInputDraft): string | undefined {
  // The builder refuses by throwing. Caught here, the refusal becomes a notice in the dialog and
  // not a rejected promise in `submit`.
  try {
    return buildStyleInputMessage(fragment.trim(), notes.trim());
  } catch {
    return undefined;
  }
}

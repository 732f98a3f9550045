/*
 * Keeps the typed name, the last refusal and the busy state, and leaves the decision to
 * `onSubmit`. A returned text appears at the field and the dialog stays open for another try;
 * undefined closes it. While an answer is awaited, the field and both buttons are disabled.
 */
import { useRef, useState } from "react";
import { Button } from "../../kit/button";
import { Dialog } from "../../kit/dialog";
import { Field } from "../../kit/field";
import { TextInput } from "../../kit/text-input";
import { onEnter } from "../keys";

/**
 * Applies to the text as typed, with spaces at either end counted, since trimming comes only at
 * submit.
 */
const NAME_MAX_LENGTH = 120;

interface ProjectNameDialogProps {
  title: string;
  label: string;
  initialName: string;
  confirmLabel: string;
  busyLabel: string;
  cancelLabel: string;
  /** Gets the trimmed name. Answers with what stands in the way, or with nothing when it is done. */
  onSubmit: (name: string) => Promise<string | undefined>;
  onClose: () => void;
}

/** Asks for one name. Whether it will do, the main process judges. */
export function ProjectNameDialog(props: ProjectNameDialogProps) {
  const { title, label, initialName, confirmLabel, busyLabel, cancelLabel, onSubmit, onClose } = props;
  const field = useRef<HTMLInputElement>(null);
  // `initialName` is read at mount only. A caller that wants to start over with another name has
  // to give the dialog a new `key`.
  const [name, setName] = useState(initialName);
  const [error, setError] = useState<string>();
  const [submitting, setSubmitting] = useState(false);
  const canSubmit = name.trim() !== "" && !submitting;

  async function submit() {
    // Enter gets here without the button, so an empty name or a second submit has to be stopped
    // here.
    if (!canSubmit) return;
    setError(undefined);
    setSubmitting(true);
    // `onSubmit` has to resolve with a text even when the work failed: the lines that end the busy
    // state run only after an answer.
    const refusal = await onSubmit(name.trim());
    if (refusal === undefined) {
      onClose();
      return;
    }
    setError(refusal);
    setSubmitting(false);
    // The field takes the focus again only once it is enabled.
    requestAnimationFrame(() => field.current?.focus());
  }

  return (
    <Dialog
      open
      onClose={onClose}
      title={title}
      closeLabel={cancelLabel}
      busy={submitting}
      initialFocus={() => {
        // With the whole name selected, the first key typed replaces it.
        field.current?.select();
        return field.current;
      }}
      footer={
        <>
          <Button disabled={submitting} onClick={onClose}>
            {cancelLabel}
          </Button>
          <Button primary busy={submitting} disabled={!canSubmit} onClick={submit}>
            {submitting ? busyLabel : confirmLabel}
          </Button>
        </>
      }
    >
      <Field label={label} error={error} disabled={submitting}>
        <TextInput
          ref={field}
          maxLength={NAME_MAX_LENGTH}
          value={name}
          onValueChange={(typed) => {
            setName(typed);
            // The refusal was about the former text, so it goes as soon as that changes.
            setError(undefined);
          }}
          onKeyDown={onEnter(() => void submit())}
        />
      </Field>
    </Dialog>
  );
}

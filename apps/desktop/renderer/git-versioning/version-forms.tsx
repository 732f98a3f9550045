/*
 * Holds the two small forms of the timeline, one for saving a version and one for starting a
 * branch. Both hand their fields to `VersionForm`, which decides when a submit goes through and
 * shows that it is under way. The callbacks answer with a boolean, and only true closes a form, so
 * after a failure what was typed is still there to try again.
 */
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Button } from "../kit/button";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { isComposing } from "../shell/keys";
import styles from "./timeline-panel.module.css";

interface SaveFormProps {
  t: Lookup;
  /** Answers whether the version was made. */
  save: (message: string, tag: string) => Promise<boolean>;
  onClose: () => void;
}

/** A note, and perhaps a tag, for a version of everything as it is now. */
export function SaveForm({ t, save, onClose }: SaveFormProps) {
  const input = useRef<HTMLInputElement>(null);
  // Note and tag live in the form itself, so closing it discards them, unlike the branch name,
  // which the panel keeps.
  const [message, setMessage] = useState("");
  const [tag, setTag] = useState("");
  // The empty list of dependencies gives the focus once, on opening; without it, each key typed in
  // the tag would send the focus back to the note.
  useEffect(() => input.current?.focus(), []);
  return (
    <VersionForm
      isReady={message.trim() !== ""}
      submitLabel={t("timeline.save")}
      onSubmit={async () => {
        if (await save(message, tag)) onClose();
      }}
    >
      <TextInput
        ref={input}
        aria-label={t("timeline.nodeMessage")}
        placeholder={t("timeline.nodeMessage")}
        value={message}
        onValueChange={setMessage}
      />
      <TextInput
        aria-label={t("timeline.nodeTag")}
        placeholder={t("timeline.nodeTag")}
        value={tag}
        onValueChange={setTag}
      />
    </VersionForm>
  );
}

interface BranchFormProps {
  t: Lookup;
  /** Kept by the panel: a name that was typed and left stands here the next time. */
  name: string;
  onNameChange: (name: string) => void;
  /** Answers whether the branch was made. */
  create: (name: string) => Promise<boolean>;
  onClose: () => void;
}

export function BranchForm({ t, name, onNameChange, create, onClose }: BranchFormProps) {
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => input.current?.focus(), []);
  return (
    <VersionForm
      isReady={name.trim() !== ""}
      submitLabel={t("timeline.create")}
      cancelLabel={t("timeline.cancel")}
      onCancel={onClose}
      onSubmit={async () => {
        if (!(await create(name))) return;
        // The name outlives the form, so it has to be emptied by hand once the branch exists.
        // Cancelling skips this and keeps it.
        onNameChange("");
        onClose();
      }}
    >
      <TextInput
        ref={input}
        aria-label={t("timeline.branchName")}
        placeholder={t("timeline.branchName")}
        value={name}
        onValueChange={onNameChange}
      />
    </VersionForm>
  );
}

interface VersionFormProps {
  isReady: boolean;
  submitLabel: string;
  cancelLabel?: string;
  onCancel?: () => void;
  onSubmit: () => Promise<void>;
  children: ReactNode;
}

/** Enter in a field does what the button does, and what is on its way is not sent twice. */
function VersionForm({ isReady, submitLabel, cancelLabel, onCancel, onSubmit, children }: VersionFormProps) {
  const [isBusy, setIsBusy] = useState(false);
  async function submit(event: FormEvent) {
    // Keeps the browser from sending the form itself, which would load the page anew.
    event.preventDefault();
    if (!isReady || isBusy) return;
    setIsBusy(true);
    await onSubmit();
    setIsBusy(false);
  }
  return (
    <form
      className={styles.form}
      onSubmit={submit}
      onKeyDown={(event: KeyboardEvent) => {
        // While an input method is composing, Enter accepts the proposed characters. Preventing
        // the default stops that same key from also submitting the form with a half-written text.
        if (event.key === "Enter" && isComposing(event)) event.preventDefault();
      }}
    >
      {children}
      <div>
        {onCancel && (
          <Button small quiet onClick={onCancel}>
            {cancelLabel}
          </Button>
        )}
        <Button small type="submit" busy={isBusy} disabled={!isReady}>
          {submitLabel}
        </Button>
      </div>
    </form>
  );
}

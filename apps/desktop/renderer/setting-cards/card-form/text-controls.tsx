/*
 * Holds the text, number and select controls of the card form. Each turns a stored value of
 * unknown kind into a text to edit, leaves the draft to `useCommittedField`, and reports through
 * `onCommit`. What an empty field means is settled here: an empty text or undefined goes up, and
 * the caller removes the value.
 */
import type { VocabularyEntry } from "@tessary/shared-contracts";
import { useId } from "react";
import { Button } from "../../kit/button";
import { useCommittedField } from "../../kit/committed-field";
import { Fold, useFold } from "../../kit/fold";
import { NumberInput } from "../../kit/number-input";
import { TextArea } from "../../kit/text-area";
import { TextInput } from "../../kit/text-input";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { clampNumber } from "../card-paths";
import styles from "./card-form.module.css";

interface ControlProps {
  /** As stored, of whatever kind. */
  value: unknown;
  disabled: boolean;
  /** Outside a `Field`. */
  "aria-label"?: string;
}

interface TextControlProps extends ControlProps {
  /** An empty text asks to remove what is stored. */
  onCommit: (text: string) => void;
}

/**
 * A stored value that is not a text is shown as empty. The untouched check is therefore true for a
 * stored 7 or a text of blanks, which look empty but are not, and false when nothing is stored.
 */
function useCommittedText({ value, onCommit }: TextControlProps, commitsWhileTyping = false) {
  return useCommittedField({
    stored: typeof value === "string" ? value : "",
    commit: onCommit,
    commitsWhileTyping,
    // What looks empty is made so.
    commitsUntouched: (text) => text.trim() === "" && value !== undefined,
  });
}

export function FormTextControl(props: TextControlProps & { multiline?: boolean }) {
  // Plain texts also commit while typing. The select below leaves that off, so a half-typed choice
  // is not committed letter by letter.
  const field = { ...useCommittedText(props, true), disabled: props.disabled, "aria-label": props["aria-label"] };
  return props.multiline ? <TextArea rows={2} {...field} /> : <TextInput {...field} />;
}

interface NumberControlProps extends ControlProps {
  min: number;
  max: number;
  onCommit: (value: number | undefined) => void;
}

export function FormNumberControl({ value, min, max, onCommit, ...rest }: NumberControlProps) {
  const field = useCommittedField({
    stored: typeof value === "number" ? String(value) : "",
    // The empty text must be tested first, because `Number("")` is 0 and clearing the field would
    // store a zero. Text that gives no finite number, such as "1e999", is not reported. The rest
    // passes through `clampNumber` with the field's limits.
    commit(text) {
      if (text === "") onCommit(undefined);
      else if (Number.isFinite(Number(text))) onCommit(clampNumber(Number(text), min, max));
    },
  });
  // Without `step="any"` the browser would treat decimals as invalid, since the default step is 1.
  return <NumberInput {...rest} {...field} min={min} max={max} step="any" />;
}

interface SelectControlProps extends TextControlProps {
  suggestions: readonly VocabularyEntry[];
  t: Lookup;
}

/** A free text with suggestions, offered while typing and as quick picks. */
export function FormSelectControl(props: SelectControlProps) {
  const { value, disabled, onCommit, suggestions, t } = props;
  const field = useCommittedText(props);
  // Several selects stand in one form, and each input must find its own datalist by id.
  const listId = useId();
  const fold = useFold(false);
  // The stored value is left out of the quick picks but stays in the datalist. When no pick is
  // left, the fold is not drawn either. A pick goes straight to `onCommit` without passing through
  // the typed draft.
  const picks = suggestions.filter((entry) => entry.value !== value);
  return (
    <>
      <TextInput {...field} disabled={disabled} aria-label={props["aria-label"]} list={listId} />
      <datalist id={listId}>
        {suggestions.map((entry) => (
          <option key={entry.value} value={entry.value} label={entry.gloss} />
        ))}
      </datalist>
      {picks.length > 0 && !disabled && <Fold {...fold}>{t("settingPage.addChip")}</Fold>}
      {picks.length > 0 && !disabled && fold.open && (
        <div className={styles.picks}>
          {picks.map((entry) => (
            <Tooltip key={entry.value} label={entry.gloss} placement="top">
              <Button small onClick={() => onCommit(entry.value)}>
                {entry.value}
              </Button>
            </Tooltip>
          ))}
        </div>
      )}
    </>
  );
}

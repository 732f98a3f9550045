/*
 * A password field with a button that marks the stored key for clearing. Both report a whole new
 * `KeyIntent` to the parent, which holds it, and neither ever leaves typed text and the clearing
 * mark set together.
 */
import { Button } from "../../kit/button";
import { Field } from "../../kit/field";
import { TextInput } from "../../kit/text-input";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import type { KeyIntent } from "./research-form";

interface KeyInputRowProps {
  label: string;
  intent: KeyIntent;
  onChange: (intent: KeyIntent) => void;
  /** A key is stored. It never comes back to the page. */
  configured: boolean;
  t: Lookup;
}

/** A service's key: kept, replaced or cleared by the next save. */
export function KeyInputRow({ label, intent, onChange, configured, t }: KeyInputRowProps) {
  const { typed, clears } = intent;
  const stored = configured ? "researchSettings.keyConfigured" : "researchSettings.keyPlaceholder";
  // Pressing it empties the field in both directions, so text typed before is not brought back by
  // undoing.
  const toggle = (
    <Tooltip label={t(clears ? "researchSettings.keyClearUndo" : "researchSettings.keyClearHint")} placement="top">
      <Button
        quiet
        small
        danger
        icon={clears ? "undo" : "delete"}
        aria-label={t(clears ? "researchSettings.keyClearUndo" : "researchSettings.keyClear")}
        aria-pressed={clears}
        onClick={() => onChange({ typed: "", clears: !clears })}
      />
    </Tooltip>
  );
  // Typing "a" after the mark was set gives `clears: false`, as a replacement overrides clearing.
  // The button also stays while the mark is set, so that it can be undone.
  return (
    <Field label={label}>
      <TextInput
        type="password"
        autoComplete="off"
        value={typed}
        onValueChange={(text) => onChange({ typed: text, clears: clears && !text })}
        placeholder={t(clears ? "researchSettings.keyClearPending" : stored)}
        action={(configured || clears) && toggle}
      />
    </Field>
  );
}

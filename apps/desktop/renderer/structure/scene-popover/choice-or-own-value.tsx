/*
 * Lets the author pick a suggested value, unset it, or type one of their own. `EnumField` switches
 * between a select and the text field `OwnValue`; choosing the custom entry only makes that
 * switch, and a value is committed once the text is settled. The parent owns the value and hears
 * of changes through `onCommit`, where `undefined` means unset.
 */
import type { VocabularyEntry } from "@tessary/shared-contracts";
import { type FocusEvent, type KeyboardEvent, useRef, useState } from "react";
import { Field } from "../../kit/field";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import { useI18n } from "../../locales/use-i18n";
import { isComposing } from "../../shell/keys";
import { useAppStore } from "../../store/use-app-store";

/**
 * Both constants live only inside the select and are translated in `choose`, so neither is
 * committed from there.
 */
const CUSTOM_SENTINEL = "__custom__";
const UNSET = "";

interface EnumFieldProps {
  label: string;
  value: string | undefined;
  vocabulary: readonly VocabularyEntry[];
  onCommit: (value: string | undefined) => void;
}

/** A value out of a list of suggestions, or one of the author's own. */
export function EnumField({ label, value, vocabulary, onCommit }: EnumFieldProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isTypingOwn, setIsTypingOwn] = useState(false);
  const customValue = t("structure.drawer.customValue");
  if (isTypingOwn) {
    // Surrounding spaces are dropped. Blank or unchanged text commits nothing, so a value can be
    // removed only through the unset entry.
    const settle = (text: string) => {
      setIsTypingOwn(false);
      const own = text.trim();
      if (own !== "" && own !== value) onCommit(own);
    };
    return (
      <Field label={label}>
        <OwnValue placeholder={value || customValue} onSettle={settle} />
      </Field>
    );
  }

  // A value outside the vocabulary needs an option of its own, or the select would have nothing to
  // show for it. The sentinel is left out because it has its option already.
  const isOwn = value && value !== CUSTOM_SENTINEL && !vocabulary.some((entry) => entry.value === value);
  const options = [
    { value: UNSET, label: t("structure.drawer.unset") },
    ...vocabulary.map((entry) => ({ value: entry.value, label: <span title={entry.gloss}>{entry.value}</span> })),
    ...(isOwn ? [{ value, label: value }] : []),
    { value: CUSTOM_SENTINEL, label: customValue },
  ];
  const choose = (chosen: string) => {
    if (chosen === CUSTOM_SENTINEL) setIsTypingOwn(true);
    else onCommit(chosen === UNSET ? undefined : chosen);
  };
  return (
    <div title={t("structure.drawer.vocabPrior")}>
      <Field label={label}>
        <Select value={value || UNSET} options={options} onValueChange={choose} />
      </Field>
    </div>
  );
}

/** Enter and leaving the field take the text, Escape leaves the old value. Only the first of them counts. */
function OwnValue({ placeholder, onSettle }: { placeholder: string; onSettle: (text: string) => void }) {
  // Starts empty with the old value as placeholder, so leaving at once changes nothing.
  const [text, setText] = useState("");
  // A ref, because it changes at once: removing the focused field can cause a blur after Enter or
  // Escape, and after Escape that blur would commit the abandoned text.
  const isSettled = useRef(false);
  const settle = (result: string) => {
    if (isSettled.current) return;
    isSettled.current = true;
    onSettle(result);
  };
  const hearKey = (event: KeyboardEvent) => {
    // Enter and Escape during composition belong to the input method and must not end the typing.
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    settle(event.key === "Enter" ? text : "");
  };
  const leave = ({ currentTarget }: FocusEvent) => {
    // Another window has come to the front: the author is still in the field.
    if (document.activeElement !== currentTarget) settle(text);
  };
  return (
    <TextInput
      ref={takeFocus}
      value={text}
      placeholder={placeholder}
      onValueChange={setText}
      onKeyDown={hearKey}
      onBlur={leave}
    />
  );
}

/**
 * Defined outside the component so that the ref stays the same function; a new one on each render
 * would be called again and fetch the focus back. On removal it gets `null`, hence the `?.`.
 */
function takeFocus(field: HTMLInputElement | null) {
  // After the list that has just closed has given the focus back.
  requestAnimationFrame(() => field?.focus());
}

import { type FocusEvent, type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { isComposing } from "../shell/keys";
import styles from "./project-tree.module.css";

interface InlineNameProps {
  "aria-label": string;
  /** The name so far; none for a new thing. */
  name?: string;
  /** Gets a name that is neither empty nor the former one. Answers whether the field is done with. */
  onConfirm: (name: string) => Promise<boolean>;
  /** After the name was taken, or when there is nothing to take. */
  onClose: () => void;
}

/** A name that is typed where it will stand. Enter and leaving the field confirm it, once; Escape drops it. */
export function InlineName({ name = "", onConfirm, onClose, ...rest }: InlineNameProps) {
  const input = useRef<HTMLInputElement>(null);
  /** While the name is on its way, and once the field has closed, nothing else is confirmed. */
  const isSettled = useRef(false);

  useLayoutEffect(() => {
    const field = input.current;
    if (!field) return;
    field.focus();
    const extension = field.value.lastIndexOf(".");
    field.setSelectionRange(0, extension > 0 ? extension : field.value.length);
  }, []);

  async function confirm(field: HTMLInputElement) {
    if (isSettled.current) return;
    isSettled.current = true;
    const typed = field.value.trim();
    if (typed === "" || typed === name || (await onConfirm(typed))) close();
    else isSettled.current = false;
  }

  function close() {
    isSettled.current = true;
    // The keyboard goes on from the row that was named.
    if (document.activeElement === input.current) rowOf(input.current)?.focus();
    onClose();
  }

  function hearKey(event: KeyboardEvent<HTMLInputElement>) {
    if (isComposing(event)) return;
    if (event.key !== "Enter" && event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "Enter") void confirm(event.currentTarget);
    else close();
  }

  function leave({ currentTarget }: FocusEvent<HTMLInputElement>) {
    // Another window has come to the front: the author is still in the field.
    if (document.activeElement !== currentTarget) void confirm(currentTarget);
  }

  return (
    <input
      {...rest}
      ref={input}
      className={styles.field}
      defaultValue={name}
      spellCheck={false}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={hearKey}
      onBlur={leave}
    />
  );
}

/** For a new thing, the folder that it is made in. */
function rowOf(field: Element | null): HTMLElement | null {
  const row =
    field?.closest<HTMLElement>('[role="treeitem"]') ?? field?.closest('[role="group"]')?.previousElementSibling;
  return row instanceof HTMLElement ? row : null;
}

import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";

interface CommittedFieldOptions {
  /** What is stored now, as the field shows it. */
  stored: string;
  /**
   * Gets what the author typed: once, when they leave the field, when everything typed is about to be saved, and when the
   * field goes away. It need not store the text as it is, or at all: the field then shows what is stored. When it answers
   * a promise, the field waits for it. False says that the text was refused: it stays, and is committed again.
   */
  commit: (text: string) => unknown;
  /** Texts that are committed on leaving though nothing was typed, such as blanks that should not be stored at all. */
  commitsUntouched?: (text: string) => boolean;
}

/**
 * A field that saves on leaving. It follows what is stored, but never under the fingers of the author. Spread the result
 * on a `TextInput` or `TextArea`. Give the component a `key` that names the thing it edits, or the text typed for one
 * thing is committed to the next.
 */
export function useCommittedField(options: CommittedFieldOptions) {
  const { stored } = options;
  const [text, setText] = useState(stored);
  const [hasFocus, setHasFocus] = useState(false);
  const [openCommits, setOpenCommits] = useState(0);
  const [isRefused, setIsRefused] = useState(false);
  /** For what happens outside of rendering. `synced` is what was last taken from the store or given to it. */
  const latest = useRef({ text: stored, synced: stored, options });

  const show = (shown: string) => {
    latest.current.text = shown;
    setText(shown);
  };

  const commitTyped = useCallback((isLeaving = false) => {
    const { text, synced, options } = latest.current;
    if (text === synced && !(isLeaving && options.commitsUntouched?.(text))) {
      setIsRefused(false);
      return;
    }
    latest.current.synced = text;
    const saved = options.commit(text);
    if (!(saved instanceof Promise)) {
      setIsRefused(false);
      return;
    }
    setOpenCommits((count) => count + 1);
    const close = (answer?: unknown) => {
      // A text that was committed since then has an answer of its own.
      if (latest.current.synced === text) {
        setIsRefused(answer === false);
        if (answer === false) latest.current.synced = synced;
      }
      setOpenCommits((count) => count - 1);
    };
    saved.then(close, () => close());
  }, []);

  const follows = !hasFocus && openCommits === 0 && !isRefused;
  useLayoutEffect(() => {
    latest.current.options = options;
  });
  useLayoutEffect(() => {
    if (!follows) return;
    latest.current.text = stored;
    latest.current.synced = stored;
    setText(stored);
  }, [follows, stored]);

  useEffect(() => {
    const unregister = registerEditorContentFlush(() => commitTyped());
    return () => {
      unregister();
      commitTyped();
    };
  }, [commitTyped]);

  return {
    value: text,
    onValueChange: show,
    onFocus: () => setHasFocus(true),
    onBlur() {
      commitTyped(true);
      setHasFocus(false);
    },
  };
}

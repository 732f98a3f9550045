import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";
import { createLatestFlush } from "../store/use-latest-flush";

export const TYPING_PAUSE_MS = 2000;

interface CommittedFieldOptions {
  /** What is stored now, as the field shows it. */
  stored: string;
  /**
   * Gets what the author typed: when they leave the field, when everything typed is about to be saved, and when the field
   * goes away. It need not store the text as it is, or at all: the field then shows what is stored. When it answers
   * a promise, the field waits for it. False says that the text was refused: it stays, and is committed again. `isRepeated`: something was stored during the same
   * visit to the field already, so that nobody has to be told once more.
   */
  commit: (text: string, isRepeated: boolean) => unknown;
  /** Also at each pause in the typing. Not for numbers and names: half of one means something else. */
  commitsWhileTyping?: boolean;
  /** Texts that are committed on leaving though nothing was typed, such as blanks that should not be stored at all. */
  commitsUntouched?: (text: string) => boolean;
}

/**
 * A field that saves on leaving, at the latest. It follows what is stored, but never under the fingers of the author. Spread the result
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
  const latest = useRef({ text: stored, synced: stored, hasStored: false, options });

  const show = (shown: string) => {
    latest.current.text = shown;
    setText(shown);
  };

  const commitTyped = useCallback((isLeaving = false) => {
    const { text, synced, hasStored, options } = latest.current;
    if (text === synced && !(isLeaving && options.commitsUntouched?.(text))) {
      setIsRefused(false);
      return;
    }
    latest.current.synced = text;
    const saved = options.commit(text, hasStored);
    if (!(saved instanceof Promise)) {
      setIsRefused(false);
      return;
    }
    setOpenCommits((count) => count + 1);
    const close = (answer?: unknown) => {
      if (answer !== false) latest.current.hasStored = true;
      // A text that was committed since then has an answer of its own.
      if (latest.current.synced === text) {
        setIsRefused(answer === false);
        if (answer === false) latest.current.synced = synced;
      }
      setOpenCommits((count) => count - 1);
    };
    saved.then(close, () => close());
  }, []);

  const [typed] = useState(() => createLatestFlush<true>(() => commitTyped(), TYPING_PAUSE_MS));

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
      typed.drop();
      commitTyped();
    };
  }, [commitTyped, typed]);

  return {
    value: text,
    onValueChange(text: string) {
      show(text);
      if (options.commitsWhileTyping) typed.hold(true);
    },
    onFocus() {
      latest.current.hasStored = false;
      setHasFocus(true);
    },
    onBlur() {
      commitTyped(true);
      setHasFocus(false);
    },
  };
}

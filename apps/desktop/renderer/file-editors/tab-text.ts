import { useLayoutEffect, useMemo, useRef, useState } from "react";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";

/** A text to edit, and the way back into its tab. */
export interface TabText {
  text: string;
  /**
   * Puts the edited text into the tab that it was opened for, whatever the tab is called by now. Nothing happens when that
   * tab is closed, or when somebody else has put another text there: an editor made for the old one must not undo that.
   */
  handOver(edited: string): void;
}

/**
 * What an editor works on. It is another object as soon as the tab holds a text that did not come from here: read anew from
 * the disk, or put there by an agent. The editor's own text, saved or not, changes nothing.
 */
export function useTabText({ id, content }: FileTab): TabText {
  const [given, setGiven] = useState({ id, text: content });
  /** What the tab holds as far as its editor knows. */
  const known = useRef({ given, text: content });

  useLayoutEffect(() => {
    if (known.current.given.id === id && known.current.text === content) return;
    const next = { id, text: content };
    known.current = { given: next, text: content };
    setGiven(next);
  }, [id, content]);

  return useMemo(
    () => ({
      text: given.text,
      handOver(edited) {
        const { openFiles, updateFileContent } = useAppStore.getState();
        const tab = openFiles.find((open) => open.id === given.id);
        if (!tab || known.current.given !== given || tab.content !== known.current.text) return;
        known.current = { given, text: edited };
        updateFileContent(tab.path, edited);
      },
    }),
    [given],
  );
}

import { type FileTab, isUnsaved } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";

/** A text that somebody else has put into the tab, or the one that it was opened with. */
export interface GivenText {
  text: string;
  /** The author has decided for it in this window, or it took the place of words that were saved nowhere. */
  canUndo: boolean;
}

/** What the editor of a tab works on, for as long as the tab is open. */
export interface TabText {
  /** What a new editor begins with before it takes over the given text. */
  readonly first: GivenText;
  /** Another object as soon as the tab holds a text that did not come from here. */
  readonly given: GivenText;
  /** Puts the edited text into the tab, unless somebody else has put another one there that the editor does not know. */
  handOver(edited: string): void;
  /** Calls `close` once the tab is closed. */
  onClose(close: () => void): void;
}

interface OpenTab {
  tab: FileTab;
  /** What the tab holds as far as its editor knows. */
  known: string;
  given: GivenText;
  /** The text from before a change that came ahead of the editor. */
  formerText?: GivenText;
  tabText: TabText;
  closing: (() => void)[];
}

const openTabs = new Map<string, OpenTab>();

export const tabTextOf = (tab: FileTab): TabText => (openTabs.get(tab.id) ?? open(tab)).tabText;

function open(tab: FileTab): OpenTab {
  const { id, content } = tab;
  const opened: OpenTab = {
    tab,
    known: content,
    given: { text: content, canUndo: false },
    tabText: {
      get first() {
        return opened.formerText ?? opened.given;
      },
      get given() {
        return opened.given;
      },
      handOver(edited) {
        const { openFiles, updateFileContent } = useAppStore.getState();
        const now = openFiles.find((open) => open.id === id);
        if (now?.content !== opened.known) return;
        opened.formerText = undefined;
        opened.known = edited;
        updateFileContent(now.path, edited);
      },
      onClose: (close) => void opened.closing.push(close),
    },
    closing: [],
  };
  openTabs.set(id, opened);
  return opened;
}

// For each change of the store, and not for each drawing: only so nothing is missed that a tab has held.
useAppStore.subscribe(({ openFiles }, { openFiles: formerFiles }) => {
  if (openFiles === formerFiles) return;
  for (const tab of openFiles) {
    // An accepted passage may come right behind the opening of its file. Undo leads back to the text before it.
    const former = openTabs.has(tab.id) ? undefined : formerFiles.find(({ id }) => id === tab.id);
    if (!former || former.content === tab.content || !isUnsaved(tab)) continue;
    const opened = open(former);
    opened.formerText = opened.given;
  }
  for (const [id, opened] of openTabs) {
    const tab = openFiles.find((open) => open.id === id);
    // The other kind of editor begins with what was typed in this one.
    if (!tab || tab.asSource !== opened.tab.asSource) {
      openTabs.delete(id);
      for (const close of opened.closing) close();
    } else {
      if (tab.content !== opened.known) {
        opened.known = tab.content;
        opened.given = { text: tab.content, canUndo: isUnsaved(opened.tab) || isUnsaved(tab) };
      }
      opened.tab = tab;
    }
  }
});

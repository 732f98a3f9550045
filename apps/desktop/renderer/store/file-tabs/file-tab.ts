export type FileTabKind = "text" | "image" | "docx";

/** A place that the editor is to show once. */
export interface FileReveal {
  /** From 1. */
  line: number;
  /** From 1. */
  column?: number;
  /** An excerpt to select there. */
  text?: string;
}

export interface FileViewport {
  selectionStart?: number;
  selectionEnd?: number;
  scrollTop?: number;
  /** The first character in sight, for editors that only guess the height of lines they have not drawn. */
  firstVisible?: number;
}

export interface FileTab extends FileViewport {
  /** Never given twice: a file that is closed and opened again has another one. */
  id: string;
  /** Full, with "/", and the tab's alone. */
  path: string;
  name: string;
  /** What the editor shows: for a Word file the preview's HTML, for a picture nothing. */
  content: string;
  /** The text as it was last read from the disk or written there. */
  savedContent: string;
  kind: FileTabKind;
  /** The preview of a Word file comes later. */
  isOnItsWay?: boolean;
  /** The picture of a picture tab. */
  dataUrl?: string;
  reveal?: FileReveal;
  /** Shown as it stands in the file, for the sake of marks that the rich-text editor keeps out of sight. */
  asSource?: boolean;
  /** Somebody else changed or deleted the file while the author had something else in the tab, and the author has not decided yet. */
  externalState?: "changed" | "deleted";
  /** What they have left on the disk, until the next save replaces it. Nothing for a deleted file. */
  othersText?: string;
  isOthersTextByAgent?: boolean;
}

/** The text that says what others did to the file of a tab with an `externalState`. */
export function conflictTitle({ externalState, isOthersTextByAgent }: FileTab): string {
  if (externalState === "deleted") return "fileEditor.externalDeletedTitle";
  return isOthersTextByAgent ? "fileEditor.agentChangedTitle" : "fileEditor.externalChangedTitle";
}

export const isUnsaved = (tab: FileTab): boolean => tab.kind === "text" && tab.content !== tab.savedContent;

/** What the disk holds is now what the tab holds. */
export const withDiskText = (tab: FileTab, text: string): FileTab => ({
  ...tab,
  content: text,
  savedContent: text,
  externalState: undefined,
  othersText: undefined,
});

/** What a save has to find on the disk, or it would take away a change that nobody has been asked about. */
export const textToReplace = (tab: FileTab): string => tab.othersText ?? tab.savedContent;

/** The same list when there is no such tab, or when `change` gives it back as it is. */
export function changeTab(tabs: FileTab[], path: string, change: (tab: FileTab) => FileTab): FileTab[] {
  const index = tabs.findIndex((tab) => tab.path === path);
  const tab = tabs[index];
  if (!tab) return tabs;
  const changed = change(tab);
  return changed === tab ? tabs : tabs.with(index, changed);
}

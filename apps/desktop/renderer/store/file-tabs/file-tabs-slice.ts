/*
 * Holds the tabs of the editor area as one slice of the app store: which files are open, in which
 * order, which one is in front, which are pinned and which were closed lately. Most methods
 * replace these lists in a single set and then hand over to the session keeper, so the stored
 * session follows the store. Closing and renaming first flush the editor, because text typed last
 * may not have reached the tab yet. Work that waits for the disk takes a stillOpen check before
 * its first await and asks it again before touching the store, as the project can change
 * meanwhile.
 */
import type { CreateSlice } from "../create-slice";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { type BulkClose, type ClosedTab, rememberClosedTab, tabsKeptBy, withoutClosed } from "./closed-tabs";
import { createDiskChanges, type DiskChanges } from "./disk-changes";
import { flushPendingEditorContent } from "./editor-flush";
import { changeTab, type FileReveal, type FileTab, type FileTabKind, type FileViewport, isUnsaved } from "./file-tab";
import { createSessionKeeper } from "./keep-session";
import { readSavedTab, readTabText, readWordPreview } from "./read-tabs";
import { keepGivenUpText } from "./reconcile-tab";
import { isAtOrUnder, rebasePath, renameTabs } from "./rename-tabs";
import { createTabSaving, type TabSaving } from "./save-tabs";
import { loadProjectSession } from "./tab-session";
import { createUnsavedCopies, withKeptTexts } from "./unsaved-copies";

export interface OpenFileOptions {
  kind?: FileTabKind;
  dataUrl?: string;
  reveal?: FileReveal;
  asSource?: boolean;
  /**
   * The tab opens before its text has been read. loadWordPreview fills in the text and clears the
   * mark.
   */
  isOnItsWay?: boolean;
  /** What the author sees stays in front. */
  inBackground?: boolean;
}

/** The files open in the editor area. Paths are full, with "/", and compared letter for letter. */
export interface FileTabsSlice extends TabSaving, DiskChanges {
  openFiles: FileTab[];
  activeFilePath: string | null;
  /** Newest first. */
  recentlyClosed: ClosedTab[];
  /** In the order in which they were pinned. Also holds files that are closed now. */
  pinnedPaths: ReadonlySet<string>;
  /** The unsaved tab whose closing waits for the author's answer. */
  pendingCloseConfirm: string | null;
  /**
   * dirtyPaths are the unsaved files at the moment of asking. confirmBulkClose works them out
   * afresh and compares this object by identity, so it must not be copied while a question is
   * open.
   */
  pendingBulkClose: (BulkClose & { dirtyPaths: string[] }) | null;

  /** A tab that is open already keeps its text and only comes to the front. */
  openFile(path: string, name: string, content: string, options?: OpenFileOptions): void;
  /** Closes without asking. */
  closeFile(path: string): void;
  /** Asks first when the tab is unsaved. */
  requestCloseFile(path: string): void;
  cancelCloseConfirm(): void;
  closeOtherFiles(keepPath: string): void;
  closeFilesToRight(anchorPath: string): void;
  closeAllFiles(): void;
  /** With `saveFirst`, nothing closes unless everything could be saved. */
  confirmBulkClose(saveFirst: boolean): Promise<void>;
  cancelBulkClose(): void;
  reopenLastClosedFile(): Promise<void>;
  cycleActiveFile(direction: 1 | -1): void;
  /** Brings the text of a Word file into its tab, which takes seconds for a novel. False when it cannot be read. */
  loadWordPreview(path: string): Promise<boolean>;
  updateFileContent(path: string, content: string): void;
  updateFileViewport(path: string, viewport: FileViewport): void;
  /** For a folder, every file in it follows. */
  renameOpenFile(oldPath: string, newPath: string, newName: string): void;
  /** For deleted files and folders: closes without asking. */
  closeFilesUnder(path: string): void;
  clearFileReveal(path: string): void;
  togglePinTab(path: string): void;
  /**
   * toIndex counts in the list from which the tab has already been taken out.
   */
  reorderTabs(fromIndex: number, toIndex: number): void;
  /** Opens what was open when the project was last left, beside what the author has opened meanwhile. */
  restoreProjectTabs(projectPath: string): Promise<void>;
}

export const createFileTabsSlice: CreateSlice<FileTabsSlice> = (set, get, desktop) => {
  // Not reset with the project, so no two tabs of one slice get the same number, even across
  // projects.
  let lastTabId = 0;
  const newTabId = () => `tab-${++lastTabId}`;
  const session = createSessionKeeper(get);
  const copies = createUnsavedCopies(get, desktop);

  registerProjectReset(() => {
    // Comes before the tabs are emptied: the keeper was given get and would find only empty lists
    // afterwards.
    session.leaveProject();
    set(noTabs());
  });

  const find = (path: string) => get().openFiles.find((tab) => tab.path === path);
  const change = (path: string, changed: (tab: FileTab) => FileTab) =>
    set(({ openFiles }) => ({ openFiles: changeTab(openFiles, path, changed) }));

  async function loadWordPreviews(tabs: readonly FileTab[], isStillOpen: () => boolean) {
    // One file after another. The check is asked before each, because loadWordPreview takes its
    // own only when called and would take one for the next project if this one had been left.
    for (const { path, isOnItsWay } of tabs) if (isOnItsWay && isStillOpen()) await get().loadWordPreview(path);
  }

  // Reads the current tabs, so it must be called before the set that removes them. The result is
  // empty when tabsKeptBy gives nothing back.
  const tabsClosedBy = (request: BulkClose): FileTab[] => {
    const { openFiles } = get();
    const kept = tabsKeptBy(request, openFiles);
    return kept ? openFiles.filter((tab) => !kept.includes(tab)) : [];
  };

  /** Whoever turns from one file to another goes on writing there. */
  const takeKeyboardAlong = (former: string | null) => {
    const { activeFilePath } = get();
    // Asks for the keyboard only if the front tab differs from `former`, so callers must read the
    // old path before they change it.
    if (activeFilePath !== null && activeFilePath !== former) get().requestKeyboard(activeFilePath);
  };

  function requestBulkClose(request: BulkClose) {
    // Without this, a tab whose only edit is still in the editor would count as saved and close
    // without a question.
    flushPendingEditorContent();
    const unsaved = tabsClosedBy(request).filter(isUnsaved);
    if (unsaved.length === 0) bulkClose(request);
    else set({ pendingBulkClose: { ...request, dirtyPaths: unsaved.map((tab) => tab.path) } });
  }

  function bulkClose(request: BulkClose) {
    flushPendingEditorContent();
    const { openFiles, activeFilePath, recentlyClosed } = get();
    const kept = tabsKeptBy(request, openFiles);
    if (!kept) return;
    // Must run while the tabs are still in the store, since tabsClosedBy compares against the open
    // files.
    for (const tab of tabsClosedBy(request)) keepGivenUpText(desktop, tab);
    set({
      openFiles: kept,
      activeFilePath: kept.some((tab) => tab.path === activeFilePath) ? activeFilePath : (request.keepPath ?? null),
      recentlyClosed: tabsClosedBy(request).reduce(rememberClosedTab, recentlyClosed),
    });
    // The copies look at the store through get, so the closed tabs have to be gone from it by now.
    copies.dropSettled();
    session.store();
    takeKeyboardAlong(activeFilePath);
  }

  return {
    ...createTabSaving(copies)(set, get, desktop),
    ...createDiskChanges(session, copies)(set, get, desktop),
    ...noTabs(),

    openFile(path, name, content, { kind = "text", dataUrl, reveal, asSource, isOnItsWay, inBackground } = {}) {
      // An open tab stays the same object unless a reveal or asSource is passed, and an omitted
      // one of the two leaves the tab's own value. A new tab starts with content equal to
      // savedContent and is sorted in behind the pinned ones, or among them if its path was pinned
      // before.
      set(({ openFiles, recentlyClosed, pinnedPaths }) => ({
        openFiles: find(path)
          ? changeTab(openFiles, path, (tab) =>
              reveal || asSource ? { ...tab, reveal: reveal ?? tab.reveal, asSource: asSource ?? tab.asSource } : tab,
            )
          : pinnedFirst(
              [
                ...openFiles,
                {
                  id: newTabId(),
                  path,
                  name,
                  content,
                  savedContent: content,
                  kind,
                  dataUrl,
                  reveal,
                  asSource,
                  isOnItsWay,
                },
              ],
              pinnedPaths,
            ),
        recentlyClosed: withoutClosed(recentlyClosed, path),
        ...(!inBackground && { activeFilePath: path, mainView: "files", agentExpanded: false }),
      }));
      session.store();
    },

    closeFile(path) {
      // What was typed last goes to the history with the rest: the editor may be open during a deletion.
      flushPendingEditorContent();
      const { openFiles, activeFilePath, splitFilePath, recentlyClosed, pendingCloseConfirm } = get();
      const place = openFiles.findIndex((tab) => tab.path === path);
      const closed = openFiles[place];
      if (!closed) return;
      keepGivenUpText(desktop, closed);
      const left = openFiles.toSpliced(place, 1);
      // The neighbour on the right takes over, or the last tab if there is none. With a, b, c open
      // and b in front, closing b leaves a, c, and place 1 is now c; closing c instead finds
      // nothing at place 2 and falls back to b.
      set({
        openFiles: left,
        activeFilePath: activeFilePath === path ? ((left[place] ?? left.at(-1))?.path ?? null) : activeFilePath,
        recentlyClosed: rememberClosedTab(recentlyClosed, closed),
        pendingCloseConfirm: pendingCloseConfirm === path ? null : pendingCloseConfirm,
      });
      copies.dropSettled();
      session.store();
      // When the closed file was the one in the split, passing its own path makes the remaining
      // front tab get the keyboard although it did not change. Otherwise only a change of the
      // front tab counts.
      takeKeyboardAlong(path === splitFilePath ? path : activeFilePath);
    },

    requestCloseFile(path) {
      flushPendingEditorContent();
      const tab = find(path);
      if (tab && isUnsaved(tab)) set({ pendingCloseConfirm: path });
      else get().closeFile(path);
    },
    cancelCloseConfirm: () => set({ pendingCloseConfirm: null }),

    closeOtherFiles: (keepPath) => requestBulkClose({ action: "other", keepPath }),
    closeFilesToRight: (keepPath) => requestBulkClose({ action: "right", keepPath }),
    closeAllFiles: () => requestBulkClose({ action: "all" }),

    async confirmBulkClose(saveFirst) {
      const request = get().pendingBulkClose;
      if (!request) return;
      if (saveFirst) {
        flushPendingEditorContent();
        // Worked out again rather than taken from dirtyPaths, as the tabs may have changed while
        // the question was open. If one save reports false, the request stays pending and nothing
        // closes.
        const unsaved = tabsClosedBy(request).filter(isUnsaved);
        const saved = await Promise.all(unsaved.map((tab) => get().saveFile(tab.path)));
        // It may also have been cancelled during the saves, or gone with its project.
        if (saved.includes(false) || get().pendingBulkClose !== request) return;
      }
      set({ pendingBulkClose: null });
      bulkClose(request);
    },
    cancelBulkClose: () => set({ pendingBulkClose: null }),

    async reopenLastClosedFile() {
      const [closed, ...recentlyClosed] = get().recentlyClosed;
      if (!closed) return;
      // At once, so that a quick second call takes the next one.
      set({ recentlyClosed });
      const isStillOpen = stillOpen(get);
      const text = await readTabText(desktop, closed.path);
      if (text === null || !isStillOpen()) return;
      const { activeFilePath } = get();
      get().openFile(closed.path, closed.name, text);
      // Only works after openFile, because a path without a tab is ignored.
      get().updateFileViewport(closed.path, closed.viewport);
      takeKeyboardAlong(activeFilePath);
    },

    cycleActiveFile(direction) {
      const { openFiles, activeFilePath } = get();
      if (openFiles.length < 2) return;
      const place = activeFilePath === null ? 0 : openFiles.findIndex((tab) => tab.path === activeFilePath);
      // Also from a page: the author turns back to the files.
      set({ activeFilePath: openFiles.at((place + direction) % openFiles.length)?.path ?? null, mainView: "files" });
      get().setAgentExpanded(false);
      session.store();
      takeKeyboardAlong(activeFilePath);
    },

    async loadWordPreview(path) {
      const isStillOpen = stillOpen(get);
      const html = await readWordPreview(desktop, path);
      const content = html ?? "";
      // Both texts get the same value, so the preview does not look like an edit. After a failed
      // read the tab is left empty and no longer on its way, and the caller learns of it only
      // through the false.
      if (isStillOpen()) change(path, (tab) => ({ ...tab, content, savedContent: content, isOnItsWay: false }));
      return html !== null;
    },

    updateFileContent: (path, content) => change(path, (tab) => (tab.content === content ? tab : { ...tab, content })),

    updateFileViewport(path, viewport) {
      const tab = find(path);
      // Only the keys that were passed are compared, so an unchanged position neither replaces the
      // tab nor stores the session.
      if (!tab || !hasViewportChange(tab, viewport)) return;
      change(path, () => ({ ...tab, ...viewport }));
      session.storeSoon();
    },

    renameOpenFile(oldPath, newPath, newName) {
      // An editor hands its text over by the path that it knows.
      flushPendingEditorContent();
      const { openFiles, activeFilePath, pinnedPaths, splitFilePath } = get();
      const shown = openFiles.map((tab) => tab.path);
      // The split may show a file under the old path too, and then the rename must go through even
      // if no tab matches.
      if (splitFilePath !== null) shown.push(splitFilePath);
      if (!shown.some((path) => isAtOrUnder(path, oldPath))) return;
      const rebase = (path: string) => rebasePath(path, oldPath, newPath);
      set({
        openFiles: renameTabs(openFiles, oldPath, newPath, newName),
        activeFilePath: activeFilePath && rebase(activeFilePath),
        splitFilePath: splitFilePath && rebase(splitFilePath),
        pinnedPaths: new Set([...pinnedPaths].map(rebase)),
      });
      session.store();
    },

    closeFilesUnder(path) {
      // Each closeFile puts a new array in the store, so the loop goes on over the list as it was
      // at the start.
      for (const tab of get().openFiles) if (isAtOrUnder(tab.path, path)) get().closeFile(tab.path);
    },

    clearFileReveal: (path) => change(path, (tab) => (tab.reveal ? { ...tab, reveal: undefined } : tab)),

    togglePinTab(path) {
      const pinnedPaths = new Set(get().pinnedPaths);
      // delete returns true when the path was there, so a pinned path is taken out and any other
      // goes to the end of the set.
      if (!pinnedPaths.delete(path)) pinnedPaths.add(path);
      set(({ openFiles }) => ({ pinnedPaths, openFiles: pinnedFirst(openFiles, pinnedPaths) }));
      session.store();
    },

    reorderTabs(fromIndex, toIndex) {
      const { openFiles, pinnedPaths } = get();
      const tab = openFiles[fromIndex];
      if (!tab || fromIndex === toIndex) return;
      // With a, b, c, moving 0 to 2 gives b, c and then b, c, a. pinnedFirst afterwards moves a
      // tab back that was dropped on the wrong side of the pinned group.
      const moved = openFiles.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, tab);
      set({ openFiles: pinnedFirst(moved, pinnedPaths) });
      session.store();
    },

    async restoreProjectTabs(projectPath) {
      if (get().currentProject?.path !== projectPath) return;
      const isStillOpen = stillOpen(get);
      const saved = loadProjectSession(projectPath);
      const unsaved = await copies.readKept(projectPath);
      // Kept texts can add to what the session lists, so `former` may hold files even when no
      // session was saved.
      const former = withKeptTexts(saved?.openFiles ?? [], unsaved);
      const restored = new Map<string, FileTab>();
      for (const savedTab of former) {
        const tab = await readSavedTab(desktop, savedTab, unsaved.get(savedTab.path));
        // Leaves before anything is set, so tabs of a project that was left never land in the next
        // one.
        if (!isStillOpen()) return;
        if (tab) restored.set(tab.path, { id: newTabId(), ...tab });
      }
      // Told even when there was nothing to restore, hence before the early return.
      session.formerTabsAreBack();
      if (former.length === 0 && get().openFiles.length === 0) return;

      set(({ openFiles, activeFilePath, pinnedPaths, mainView, hasTurnedToPage }) => {
        // A long work takes seconds to open, and the author may have turned to a page meanwhile.
        const showsFormerTabs = restored.size > 0 && !hasTurnedToPage;
        const holdsMore = (tab?: FileTab) => tab !== undefined && (tab.externalState !== undefined || isUnsaved(tab));
        // A tab opened meanwhile without edits gives way when the restored one has unsaved text or
        // an external state, which would otherwise be lost.
        const isOlder = (tab: FileTab) => !isUnsaved(tab) && holdsMore(restored.get(tab.path));
        // A Map keeps a key's first place but its last value: restored a, b merged with opened b,
        // c gives a, b, c with the opened b.
        const opened = new Map(openFiles.filter((tab) => !isOlder(tab)).map((tab) => [tab.path, tab]));
        const formerActive = saved?.activeFilePath ?? "";
        return {
          // A file that the author has opened meanwhile keeps what was typed there, and takes its former place.
          openFiles: [...new Map([...restored, ...opened]).values()],
          activeFilePath: activeFilePath ?? restored.get(formerActive)?.path ?? [...restored.keys()][0] ?? null,
          pinnedPaths: new Set([...(saved?.pinnedPaths ?? []).filter((path) => restored.has(path)), ...pinnedPaths]),
          mainView: showsFormerTabs ? "files" : mainView,
        };
      });
      copies.takeUp(unsaved, [...restored.values()]);
      session.store();
      // Not awaited, so the restore is done before the Word texts are there. It has to follow the
      // set, because the texts go into tabs found by path.
      void loadWordPreviews([...restored.values()], isStillOpen);
    },
  };
};

const noTabs = () => ({
  openFiles: [],
  activeFilePath: null,
  recentlyClosed: [],
  pinnedPaths: new Set<string>(),
  pendingCloseConfirm: null,
  pendingBulkClose: null,
});

const hasViewportChange = (tab: FileTab, viewport: FileViewport): boolean =>
  (Object.keys(viewport) as (keyof FileViewport)[]).some((key) => viewport[key] !== tab[key]);

/** Both groups keep their order. */
const pinnedFirst = (tabs: readonly FileTab[], pinned: ReadonlySet<string>): FileTab[] => [
  ...tabs.filter((tab) => pinned.has(tab.path)),
  ...tabs.filter((tab) => !pinned.has(tab.path)),
];

/*
 * Turns the open tabs of a project into a plain record in storage and back. Writing and reading
 * both pass through the same normalizing, so a damaged or foreign record cannot reach the caller
 * unchecked. The tabs are settled first; the active and the pinned paths are then held against
 * them, so neither can name a path that has no tab.
 */
import { isRecord } from "@tessary/shared-contracts";
import type { AppState } from "../app-store";
import { normalizeProjectPathForCompare } from "../project/project-paths";
import { storage } from "../storage";
import type { FileTabKind, FileViewport } from "./file-tab";

export interface SavedTab extends FileViewport {
  path: string;
  name: string;
  kind: FileTabKind;
}

/** How a project's tabs are remembered from one opening to the next. Texts are read from the disk again. */
export interface TabSession {
  version: 1;
  openFiles: SavedTab[];
  activeFilePath: string | null;
  pinnedPaths: string[];
}

type TabState = Pick<AppState, "openFiles" | "activeFilePath" | "pinnedPaths">;

/**
 * Picks the fields one by one, so that the texts of the tabs stay out of storage.
 */
export function buildSessionSnapshot({ openFiles, activeFilePath, pinnedPaths }: TabState): TabSession {
  return {
    version: 1,
    openFiles: openFiles.map(({ path, name, kind, selectionStart, selectionEnd, scrollTop, firstVisible }) => ({
      path,
      name,
      kind,
      selectionStart,
      selectionEnd,
      scrollTop,
      firstVisible,
    })),
    activeFilePath: openPathOr(openFiles, activeFilePath),
    pinnedPaths: openPaths(openFiles, [...pinnedPaths]),
  };
}

/** Does nothing while no project is open. */
export function persistProjectTabs(state: TabState & Pick<AppState, "currentProject">): void {
  const path = state.currentProject?.path;
  if (path) persistProjectSession(path, buildSessionSnapshot(state));
}

/**
 * Null when the stored value is not usable at all; a project left without tabs gives a session
 * with an empty list instead.
 */
export const loadProjectSession = (projectPath: string): TabSession | null =>
  normalizeSnapshot(storage.get(keyOf(projectPath)));

export function persistProjectSession(projectPath: string, snapshot: unknown): void {
  // A snapshot that cannot be used still replaces the stored one, with an empty session.
  storage.set(keyOf(projectPath), normalizeSnapshot(snapshot) ?? EMPTY_SESSION);
}

const EMPTY_SESSION: TabSession = { version: 1, openFiles: [], activeFilePath: null, pinnedPaths: [] };

const keyOf = (projectPath: string): string => `file_tabs:${normalizeProjectPathForCompare(projectPath)}`;

/**
 * A wrong version or a missing list drops the whole session, a bad tab only itself. With stored
 * tabs a, b and c, where a was active but has no name, b and c remain and b becomes active.
 */
export function normalizeSnapshot(value: unknown): TabSession | null {
  if (!isRecord(value) || value.version !== 1 || !Array.isArray(value.openFiles)) return null;
  const openFiles = value.openFiles.map(normalizeFileTab).filter((tab) => tab !== null);
  return {
    version: 1,
    openFiles,
    activeFilePath: openPathOr(openFiles, value.activeFilePath),
    pinnedPaths: Array.isArray(value.pinnedPaths) ? openPaths(openFiles, value.pinnedPaths) : [],
  };
}

export function normalizeFileTab(value: unknown): SavedTab | null {
  if (!isRecord(value) || typeof value.path !== "string" || typeof value.name !== "string") return null;
  return {
    path: value.path,
    name: value.name,
    kind: normalizeKind(value.kind),
    selectionStart: normalizeNumber(value.selectionStart),
    selectionEnd: normalizeNumber(value.selectionEnd),
    scrollTop: normalizeNumber(value.scrollTop),
    firstVisible: normalizeNumber(value.firstVisible),
  };
}

/**
 * Whatever is not known counts as text.
 */
export const normalizeKind = (value: unknown): FileTabKind => (value === "image" || value === "docx" ? value : "text");

/**
 * NaN and Infinity are of type number too, hence the second check. Undefined leaves the position
 * open, and the tab is kept.
 */
const normalizeNumber = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

type WithPath = readonly { path: string }[];

/** `path` if a tab has it, otherwise the first tab's. */
const openPathOr = (tabs: WithPath, path: unknown): string | null =>
  (tabs.find((tab) => tab.path === path) ?? tabs[0])?.path ?? null;

/**
 * The set holds only strings, so a stored value found in it is one as well, which is what the type
 * guard relies on. Order and duplicates stay as they were.
 */
function openPaths(tabs: WithPath, paths: readonly unknown[]): string[] {
  const open = new Set<unknown>(tabs.map((tab) => tab.path));
  return paths.filter((path): path is string => open.has(path));
}

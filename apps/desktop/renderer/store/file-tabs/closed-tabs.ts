import type { FileTab, FileViewport } from "./file-tab";

export interface ClosedTab {
  path: string;
  name: string;
  /** Where the author was in it. */
  viewport: FileViewport;
}

/** Several tabs to close, asked for from the tab `keepPath`; for "all" there is none. */
export interface BulkClose {
  action: "other" | "right" | "all";
  keepPath?: string;
}

export const RECENTLY_CLOSED_LIMIT = 10;

/** Newest first. Only texts are remembered. */
export function rememberClosedTab(closed: ClosedTab[], tab: FileTab): ClosedTab[] {
  const { path, name, kind, selectionStart, selectionEnd, scrollTop, firstVisible } = tab;
  if (kind !== "text") return closed;
  const remembered = { path, name, viewport: { selectionStart, selectionEnd, scrollTop, firstVisible } };
  return [remembered, ...withoutClosed(closed, path)].slice(0, RECENTLY_CLOSED_LIMIT);
}

export const withoutClosed = (closed: ClosedTab[], path: string): ClosedTab[] =>
  closed.filter((tab) => tab.path !== path);

/** Undefined: the tab from which it was asked is gone, so nothing closes. */
export function tabsKeptBy({ action, keepPath }: BulkClose, tabs: readonly FileTab[]): FileTab[] | undefined {
  if (action === "all") return [];
  const place = tabs.findIndex((tab) => tab.path === keepPath);
  if (place < 0) return undefined;
  return tabs.slice(action === "other" ? place : 0, place + 1);
}

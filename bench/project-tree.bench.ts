/*
 * Times the project tree of a book with 3,000 chapters: a burst of refreshes of its listing, then
 * drawing it to a string without a browser. The project must be opened, shown and its chapter
 * folder expanded first, because both measurements work on that expanded listing.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createElement } from "react";
import { renderToString } from "react-dom/server";
import { createTreeListing } from "../apps/desktop/renderer/project-files/tree-listing";
import { Branch, type TreeView } from "../apps/desktop/renderer/project-files/tree-rows";
import { makeSampleProject } from "../tests/support/sample-project";
import { startStoreInMemory } from "../tests/support/store-in-memory";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-tree-bench-"));
const { store, application } = await startStoreInMemory(home);
const folder = join(home, "Documents", "Tessary", "长篇");
makeSampleProject({ folder, chapters: 3_000 });
await store.getState().openProject({ path: folder, name: "长篇", type: "novel" });

const listing = createTreeListing(store);
await listing.getState().showProject();
await listing.getState().expand("/chapters");
// All hundred refreshes are called before the first is awaited, so they overlap as in a real
// burst. The time ends when the last has settled.
await measure(
  "project tree with 3,000 chapters after a burst of 100 changes",
  () => Promise.all(Array.from({ length: 100 }, () => listing.getState().refresh())),
  { limitMs: 200 },
);

/**
 * Read after the refreshes, so the drawing gets the listing they left behind.
 */
const { tree = [], expanded } = listing.getState();
const nothing = () => undefined;
/**
 * The range from 0 to 40 stays small while `Branch` is handed the whole tree. The handlers can be
 * empty, since rendering to a string fires no events.
 */
const view: TreeView = {
  t: (key) => key,
  first: 0,
  end: 40,
  expanded,
  held: [],
  nameField: undefined,
  unsaved: new Set(),
  active: undefined,
  onPress: nothing,
  onFocus: nothing,
  onMenu: nothing,
  onDropFiles: nothing,
  onName: async () => true,
  onNameClose: nothing,
};
await measure(
  "project tree with 3,000 chapters drawn",
  () => renderToString(createElement(Branch, { entries: tree, level: 0, top: 0, view })),
  { limitMs: 50 },
);
// The application quits before its home folder is removed, so that it is not still running on
// files that vanish.
application.quit();
rmSync(home, { recursive: true });

/*
 * Checks how a folder listing becomes document entries and when the documents tab is shown or
 * active.
 */
import { expect, test } from "vitest";
import { docsTab, extractDocEntries } from "./setting-documents";

test("only Markdown files count, by name", () => {
  const listing = [
    { name: "卷10.md" },
    { name: "卷9.md" },
    { name: "A.MD" },
    { name: "notes.txt" },
    { name: "c.md", isDir: true },
    null,
  ];
  // The ending counts in either case and is cut from the label. Numbers in names sort by value, so
  // 卷9 comes before 卷10.
  expect(extractDocEntries(listing)).toEqual([
    { name: "A.MD", label: "A" },
    { name: "卷9.md", label: "卷9" },
    { name: "卷10.md", label: "卷10" },
  ]);
  expect(extractDocEntries(null)).toEqual([]);
});

test("an open tab of documents outlives its last document, but not the project", () => {
  const docs = { entries: [], loading: false, loaded: true, hadEntries: true };
  const shown = { isShown: true, isActive: true };
  const hidden = { isShown: false, isActive: false };
  expect([docsTab("docs", docs), docsTab("cards", docs)]).toEqual([shown, hidden]);
  expect(docsTab("docs", { ...docs, hadEntries: false })).toEqual(hidden);
  // Before the first reading has finished, an empty list proves nothing yet, so the stored choice
  // of tab holds.
  expect(docsTab("docs", { ...docs, hadEntries: false, loaded: false, loading: true })).toEqual(shown);
  expect(docsTab("cards", { ...docs, entries: [{ name: "b.md", label: "b" }] })).toEqual({ ...hidden, isShown: true });
});

/*
 * Checks which pasted texts are taken as web addresses, and that a batch goes strictly one page at
 * a time and survives both refused and rejected imports.
 */
import type { OnlineImportReply } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { type ImportedPage, importPages, normalizeUrlInput } from "./online-import-batch";

// Blanks are cut from the ends and the scheme may be in capitals, but the address keeps its
// spelling. A missing scheme or one other than http and https gives null.
it.each([
  ["  HTTPS://Wiki.example/灯塔 \n", "HTTPS://Wiki.example/灯塔"],
  ["http://wiki.example", "http://wiki.example"],
  ["wiki.example", null],
  ["file:///etc/passwd", null],
  ["", null],
])("takes %j for the address %j", (pasted, address) => expect(normalizeUrlInput(pasted)).toBe(address));

it("imports one page after the other, whatever becomes of each", async () => {
  const imported = { ok: true, outcome: "registered", name: "灯塔", truncated: false } as OnlineImportReply;
  // Functions and not promises, so that the rejection arises only when its page is asked for.
  const answers: (() => Promise<OnlineImportReply>)[] = [
    async () => imported,
    async () => ({ ok: false, error: "fetch-failed", message: "HTTP 404" }),
    () => Promise.reject(new Error("desktop bridge unavailable")),
    async () => ({ ...imported, outcome: "reused" }) as OnlineImportReply,
  ];
  let pages: ImportedPage[] = [];
  const pending: string[][] = [];
  await importPages(
    ["a", "b", "c", "a"],
    (url) => {
      // Notes which rows are pending at the moment of each request. A single url each time shows
      // that the page before it had settled.
      pending.push(pages.filter(({ status }) => status === "pending").map((page) => page.url));
      return answers.shift()?.() ?? expect.fail(url);
    },
    (next) => {
      pages = next(pages);
    },
  );
  expect(pending).toEqual([["a"], ["b"], ["c"], ["a"]]);
  // The address a was given twice and has two rows: the first keeps "registered", the second gets
  // "reused".
  expect(pages).toMatchObject([
    { url: "a", status: "ok", outcome: "registered", name: "灯塔" },
    { url: "b", status: "failed", error: "fetch-failed", message: "HTTP 404" },
    { url: "c", status: "failed", error: "ingest-failed", message: "desktop bridge unavailable" },
    { url: "a", status: "ok", outcome: "reused" },
  ]);
});

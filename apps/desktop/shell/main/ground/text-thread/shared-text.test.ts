/*
 * Sends texts through shared memory and through a real file, and expects them back unchanged.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { lengthOfShared, readSharedFile, readSharedText, shareAsFile, shareText } from "./shared-text";

it("gives back every text as it was", () => {
  for (const text of ["", "雨夜", "a\u{20000}b", "\uFEFF半个\uD800字"]) {
    const shared = shareText(text);
    expect(readSharedText(shared)).toBe(text);
    expect(lengthOfShared(shared)).toBe(text.length);
  }
});

it("reads a file whole, and nothing but files", async () => {
  const folder = mkdtempSync(join(tmpdir(), "shared-text-"));
  const file = join(folder, "小说.txt");
  for (const text of ["", "雨夜𠀀\n".repeat(50_000)]) {
    writeFileSync(file, shareAsFile(text));
    expect((await readSharedFile(file)).toString()).toBe(text);
  }
  // A folder is refused before anything is opened.
  await expect(readSharedFile(folder)).rejects.toThrow("Not a regular file");
  rmSync(folder, { recursive: true });
});

/*
 * Checks the comparison of two paths and the key made from one path against the same table, then
 * the comparison alone against real files. The platform is passed in, so the rules of all three
 * systems are tested on any of them. The table counts on paths that are not on the disk, where the
 * spelling alone decides.
 */
import { linkSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { isSamePath, normalizeProjectKey } from "./project-key";

const folder = mkdtempSync(join(tmpdir(), "project-key-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Both show as "é": one character here, an "e" with a combining accent below.
 */
const composed = "/书/caf\u00e9";
const decomposed = "/书/cafe\u0301";

it.each<[NodeJS.Platform, string, string, boolean]>([
  ["linux", "/书/长夜", "/书/./长夜/", true],
  ["linux", "/书/Night", "/书/night", false],
  ["linux", "/书/a\\b", "/书/a/b", false],
  ["linux", composed, decomposed, false],
  ["darwin", "/书/Night", "/书/night/", true],
  ["darwin", composed, decomposed, true],
  ["darwin", "/书/a\\b", "/书/a/b", false],
  ["win32", "C:\\书\\Night\\", "c:/书/night", true],
  ["win32", "C:\\书\\..\\Night", "C:\\Night", true],
  ["win32", "\\\\Server\\Books\\长夜", "//server/books/长夜", true],
  ["win32", "C:\\书", "D:\\书", false],
])("on %s, %s and %s are one path: %s", (platform, one, other, isOne) => {
  expect(isSamePath(one, other, platform)).toBe(isOne);
  expect(normalizeProjectKey(one, platform) === normalizeProjectKey(other, platform)).toBe(isOne);
});

// Needs a disk that keeps names apart by letter case, or the second write would land in the first
// file.
it.runIf(process.platform === "linux")("asks the disk whether names that differ in letter case are one file", () => {
  const named = (name: string) => join(folder, name);
  writeFileSync(named("Night.md"), "第一章");
  // A second name for one file is what a disk shows that takes no notice of letter case.
  linkSync(named("Night.md"), named("night.md"));
  writeFileSync(named("NIGHT.md"), "第二章");
  for (const platform of ["linux", "darwin"] as const) {
    expect(isSamePath(named("Night.md"), named("night.md"), platform)).toBe(true);
    expect(isSamePath(named("Night.md"), named("NIGHT.md"), platform)).toBe(false);
    // Nothing has this last spelling. One side then has an identity and the other has none, which
    // makes them two paths even under the rules of macOS.
    expect(isSamePath(named("Night.md"), named("nighT.md"), platform)).toBe(false);
  }
});

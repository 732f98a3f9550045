/*
 * Checks the two halves of finding the vector library: that loading ends in false with a warning
 * instead of an exception, and that packagedPath names the right file for each system. The first
 * test runs loadSqliteVec twice on one in-memory database, before and after a file is put at the
 * packaged path.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { afterEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { loadSqliteVec, packagedPath } from "./vector-extension";

// Throwing here sends installedPath into its catch, so the temporary resources folder alone
// decides what is found, whatever the test machine has installed.
vi.mock("sqlite-vec", () => ({
  getLoadablePath() {
    throw new Error("Unsupported platform");
  },
}));

const resources = mkdtempSync(join(tmpdir(), "resources-"));
const db = openSqlite(":memory:");
afterEach(() => rmSync(resources, { recursive: true, force: true }));

it("goes on without vectors when no library is there or the shipped one is broken", () => {
  const { log, entries } = createRecordedLog();
  expect(loadSqliteVec(db, resources, log)).toBe(false);

  const shipped = packagedPath(resources) ?? expect.unreachable();
  mkdirSync(dirname(shipped), { recursive: true });
  // The file exists, so the lookup accepts it and the failure comes from loadExtension itself.
  writeFileSync(shipped, "no library");
  expect(loadSqliteVec(db, resources, log)).toBe(false);

  expect(entries).toMatchObject([
    {
      platform: process.platform,
      arch: process.arch,
      msg: "sqlite-vec: no loadable binary found for this platform — vector features disabled",
    },
    { path: shipped, msg: "sqlite-vec: loadExtension failed — vector features disabled" },
  ]);
});

it("looks for the library of the system and its C library", () => {
  const folder = (name: string) => join("/app", "sqlite-vec", "dist", `${name}-${process.arch}`);
  expect(packagedPath("/app", "win32", false)).toBe(join(folder("win32"), "vec0.dll"));
  expect(packagedPath("/app", "darwin", false)).toBe(join(folder("darwin"), "vec0.dylib"));
  // With musl true on x64 the folder is linux-x64-musl.
  expect(packagedPath("/app", "linux", true)).toBe(join(`${folder("linux")}-musl`, "vec0.so"));
  expect(packagedPath("/app", "freebsd", false)).toBeUndefined();
});

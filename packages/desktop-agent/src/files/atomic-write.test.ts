/*
 * Tests that a file is replaced whole or left as it was, against real files in a fresh temporary
 * folder. Three functions of `node:fs` are wrapped so that a test can make a single call fail;
 * otherwise they do their real work. Listing the folder afterwards shows whether a temporary file
 * stayed behind.
 */
import * as fs from "node:fs";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { atomicWriteFileSync, atomicWriteParts } from "./atomic-write";

// Exports of a built-in module cannot be spied on in place, so the module is replaced by a copy
// with these three wrapped.
vi.mock("node:fs", async (original) => {
  const real = await original<typeof fs>();
  return {
    ...real,
    accessSync: vi.fn(real.accessSync),
    renameSync: vi.fn(real.renameSync),
    fsyncSync: vi.fn(real.fsyncSync),
  };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "atomic-write-"));
});
afterEach(() => {
  // Clears the recorded calls only; the wrapper goes on renaming.
  vi.mocked(fs.renameSync).mockClear();
  rmSync(folder, { recursive: true });
});

const failure = (code: string) => Object.assign(new Error(code), { code });

test("replaces a file and leaves nothing beside it", () => {
  const file = join(folder, "第一章.md");
  atomicWriteFileSync(file, "旧");
  atomicWriteFileSync(file, "新的一章");
  atomicWriteFileSync(join(folder, "bytes"), new Uint8Array([0, 255]));
  expect(readFileSync(file, "utf8")).toBe("新的一章");
  expect(readdirSync(folder).sort()).toEqual(["bytes", "第一章.md"]);

  // The title takes 240 bytes in UTF-8. With process id and UUID added, the temporary name would
  // pass the 255 bytes many file systems allow, were the title not cut to 50 characters.
  const longTitle = join(folder, `${"长".repeat(80)}.md`);
  atomicWriteFileSync(longTitle, "长夜");
  expect(readFileSync(longTitle, "utf8")).toBe("长夜");
});

test.skipIf(process.platform === "win32")("a file that only its author may read stays so", async () => {
  const file = join(folder, "日记.md");
  writeFileSync(file, "旧", { mode: 0o600 });
  atomicWriteFileSync(file, "新");
  await atomicWriteParts(file, ["更", "新"]);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test("a full disk leaves the former content and no temporary file", () => {
  // The flush fails after the bytes went into the temporary file and before the rename, so the
  // target is untouched.
  const file = join(folder, "project.yaml");
  writeFileSync(file, "years of work");
  vi.mocked(fs.fsyncSync).mockImplementationOnce(() => {
    throw failure("ENOSPC");
  });
  expect(() => atomicWriteFileSync(file, "half")).toThrow("ENOSPC");
  expect(readFileSync(file, "utf8")).toBe("years of work");
  expect(readdirSync(folder)).toEqual(["project.yaml"]);
});

test("a text that is made part by part is there whole or not at all", async () => {
  const file = join(folder, "report.json");
  await atomicWriteParts(file, ["长", "夜"]);
  const breakingOff = function* () {
    yield "half";
    throw new Error("out of memory");
  };
  await expect(atomicWriteParts(file, breakingOff())).rejects.toThrow("out of memory");
  expect(readFileSync(file, "utf8")).toBe("长夜");
  expect(readdirSync(folder)).toEqual(["report.json"]);
});

test("waits for a target that another program holds, but not for a real refusal", () => {
  const file = join(folder, "held");
  const refuse = (code: string) => () => {
    throw failure(code);
  };
  // Two refusals cost 50 + 150 ms, then the third rename is real. The target does not exist yet,
  // so `isLocked` answers false and the waiting goes on.
  vi.mocked(fs.renameSync).mockImplementationOnce(refuse("EBUSY")).mockImplementationOnce(refuse("EPERM"));
  atomicWriteFileSync(file, "written");
  expect(readFileSync(file, "utf8")).toBe("written");

  vi.mocked(fs.renameSync).mockClear();
  vi.mocked(fs.renameSync).mockImplementationOnce(refuse("EACCES"));
  expect(() => atomicWriteFileSync(file, "refused")).toThrow("EACCES");
  // The author has locked the file.
  vi.mocked(fs.renameSync).mockImplementationOnce(refuse("EPERM"));
  vi.mocked(fs.accessSync).mockImplementationOnce(refuse("EPERM"));
  expect(() => atomicWriteFileSync(file, "refused")).toThrow("EPERM");
  // One rename for each refused write: EACCES is not a transient code, and EPERM on an existing
  // file without write access counts as locked.
  expect(fs.renameSync).toHaveBeenCalledTimes(2);
  expect(readFileSync(file, "utf8")).toBe("written");
});

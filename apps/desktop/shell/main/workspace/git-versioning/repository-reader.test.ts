/*
 * Runs the versioning service against real temporary repositories, with readings done in a text
 * thread that is built once for all tests. The first test spoils a fresh repository so that
 * reading it never ends, and expects an error instead of a hang, then a refusal without another
 * reading. The second lets just the first reading run out of time and expects the repeat to
 * succeed.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { deflateSync } from "node:zlib";
import { afterAll, beforeAll, expect, it, onTestFinished } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { TextLimitError } from "../../ground/text-thread/text-job";
import { createTextThreads, type TextThreads } from "../../ground/text-thread/text-threads";
import { createFileMoves } from "../local-history/move-into-place";
import { createGitVersioning } from "./git-versioning";

let program: BuiltProgram;
let threads: TextThreads;
beforeAll(async () => {
  program = await buildTextThread();
  threads = createTextThreads(program.file);
});
afterAll(() => program.remove());

const withChecksum = (...parts: Uint8Array[]) => {
  const bytes = Buffer.concat(parts);
  return Buffer.concat([bytes, createHash("sha1").update(bytes).digest()]);
};
/**
 * Git stores its numbers with the high byte first, so on a little-endian machine each is reversed:
 * 2 becomes 00 00 00 02.
 */
const numbers = (...values: number[]) =>
  Buffer.concat(values.map((value) => Buffer.from(Uint32Array.of(value).buffer).reverse()));

it.each<[string, (folder: string) => void]>([
  [
    "a pattern of ignored files that takes years",
    (folder) => {
      // The name below has no "b", so a backtracking matcher tries every way to share its letters
      // among the twenty stars before it gives up.
      writeFileSync(join(folder, ".gitignore"), `${"*a".repeat(20)}*b\n`);
      writeFileSync(join(folder, `${"a".repeat(100)}.md`), "");
    },
  ],
  [
    "a version that is written as a change of itself",
    (folder) => {
      const id = Buffer.alloc(20, 7);
      const pack = withChecksum(Buffer.from("PACK"), numbers(2, 1), Buffer.from([0x65, 0]), deflateSync("words"));
      // Running totals by first byte: the only id starts with 7, so they step from 0 to 1 there.
      const counts = Array.from({ length: 256 }, (_, first) => (first < 7 ? 0 : 1));
      // The entry lies at 12, right after "PACK" and two numbers of four bytes.
      const index = withChecksum(numbers(0xff744f63, 2, ...counts), id, numbers(0, 12), pack.subarray(-20));
      mkdirSync(join(folder, ".git/objects/pack"), { recursive: true });
      writeFileSync(join(folder, ".git/objects/pack/pack-1.pack"), pack);
      writeFileSync(join(folder, ".git/objects/pack/pack-1.idx"), index);
      writeFileSync(join(folder, ".git/refs/heads/main"), id.toString("hex"));
    },
  ],
])("gives up on %s", async (_, attack) => {
  const home = mkdtempSync(join(tmpdir(), "received-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const { log } = createRecordedLog();
  let readings = 0;
  const versions = createGitVersioning({
    fileMoves: createFileMoves(home, log),
    toolEvents: { notifyGitChanged: () => undefined },
    textThreads: {
      run(job, input) {
        readings++;
        // Replaces the reader's limit of 60 s; its two tries then take about six seconds.
        return threads.run(job, input, 3000);
      },
    },
    log,
  });
  await versions.initRepo(home);
  attack(home);
  await expect(versions.createNode(home, "二")).rejects.toThrow("读不完");
  const readingsBefore = readings;
  await expect(versions.statusCount(home)).rejects.toThrow("读不完");
  // The folder is remembered as unreadable, so statusCount fails before it reaches the thread.
  expect(readings).toBe(readingsBefore);
});

it("blames no versions for a computer that stood still while they were read", async () => {
  const home = mkdtempSync(join(tmpdir(), "own-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  let hasStoodStill = false;
  const { statusCount, initRepo } = createGitVersioning({
    fileMoves: createFileMoves(home, createRecordedLog().log),
    toolEvents: { notifyGitChanged: () => undefined },
    textThreads: {
      async run(job, input) {
        if (hasStoodStill) return threads.run(job, input);
        hasStoodStill = true;
        // Thrown once, inside initRepo; a second time in a row would mark the folder unreadable.
        throw new TextLimitError("The text took over 60 s");
      },
    },
    log: createRecordedLog().log,
  });
  writeFileSync(join(home, "001.md"), "雨停了。");
  await initRepo(home);
  expect(await statusCount(home)).toBe(0);
  expect(hasStoodStill).toBe(true);
});

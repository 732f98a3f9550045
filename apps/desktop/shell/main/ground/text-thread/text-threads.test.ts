/*
 * Runs real worker threads on a built program and reads documents from a temporary folder with
 * them. The tests look at what callers get when there are more jobs than threads and when jobs
 * before theirs failed.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { readDocumentJob } from "../../workspace/project-document/read-document-job";
import { TextLimitError } from "./text-job";
import { createTextThreads } from "./text-threads";

const folder = mkdtempSync(join(tmpdir(), "text-threads-"));
const file = join(folder, "project.yaml");
const long = join(folder, "long.yaml");
let program: BuiltProgram;
beforeAll(async () => {
  program = await buildTextThread();
  writeFileSync(file, "一个词\n");
  // Long enough that reading it takes more than the 5 ms allowed below.
  writeFileSync(long, "- 一个词\n".repeat(300_000));
});
afterAll(() => {
  program.remove();
  rmSync(folder, { recursive: true });
});

it("answers one after the other, whatever became of the jobs before", async () => {
  const threads = createTextThreads(program.file);
  const read = (path: string, limitMs?: number) => threads.run(readDocumentJob, path, limitMs);
  const nothing = { place: ["reading"], value: undefined };
  // At most two threads run, so two of the four reads wait until a thread is handed on.
  expect(await Promise.all([file, file, file, file].map((path) => read(path)))).toEqual(Array(4).fill(nothing));

  // A read that runs out of time costs its thread, and a new one takes the next job. The folder
  // only yields an error as its answer, so that thread goes on working.
  const outcomes = await Promise.allSettled([read(long, 5), read(folder), read(long, 5), read(file), read(file)]);
  expect(outcomes.map((outcome) => ("reason" in outcome ? outcome.reason : outcome.value))).toEqual([
    expect.any(TextLimitError),
    expect.objectContaining({ message: expect.stringContaining(folder) }),
    expect.any(TextLimitError),
    nothing,
    nothing,
  ]);
});

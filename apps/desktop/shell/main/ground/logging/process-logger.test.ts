/*
 * Tests the process logger from outside, since its file is fixed once per process and the faults
 * under test are uncaught ones. A small program is bundled once, then each test runs it in a fresh
 * Node process with its own environment and inspects the log folder and the output streams.
 */
import { spawnSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { build } from "vite";
import { afterAll, beforeAll, expect, it } from "vitest";

// Inside the workspace, so that the program finds its packages.
const folder = mkdtempSync(join(import.meta.dirname, ".process-logger-"));
const program = join(folder, "program.js");
afterAll(() => rmSync(folder, { recursive: true }));

beforeAll(async () => {
  const entry = join(folder, "program.ts");
  writeFileSync(
    entry,
    `import { getLogger } from "../process-logger";
     import { installGlobalErrorHandlers } from "../global-errors";
     const log = getLogger();
     installGlobalErrorHandlers(log);
     log.debug("for developers");
     log.warn({ err: "as text" }, "a warning");
     void Promise.reject(new Error("nobody waited"));
     setTimeout(() => { throw new Error("nobody caught"); });
     setTimeout(() => { log.info("still running"); process.exit(0); }, 100);`,
  );
  // The fixed name has to match the path in `program`, which every run starts.
  const output = { entryFileNames: "program.js" };
  // Output goes beside the source, so emptying the folder would delete the source too.
  await build({
    configFile: false,
    logLevel: "error",
    build: { ssr: entry, outDir: folder, emptyOutDir: false, rollupOptions: { output } },
  });
});

function run(environment: Record<string, string>) {
  // The environment is built from scratch, so log settings of the test run do not leak in. Both
  // home variables point into the temporary folder, which keeps default logs out of the real home.
  const { stdout, stderr } = spawnSync(process.execPath, [program], {
    env: { PATH: process.env.PATH, HOME: folder, USERPROFILE: folder, ...environment },
    encoding: "utf8",
  });
  return { stdout, stderr };
}

function readLog(logs: string) {
  // Expects exactly one file in the folder; a second one fails the test.
  const [file = "", ...others] = readdirSync(logs);
  expect(others).toEqual([]);
  expect(file).toMatch(/^desktop-\d{4}-\d\d-\d\d\.log$/);
  return readFileSync(join(logs, file), "utf8")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
}

it("keeps every line of a run that ends abruptly, with the faults that nobody caught", () => {
  const { stdout } = run({ BRIMEL_LOG_DIR: "" });

  // The debug line is missing because the file takes entries from info upwards. The last entry
  // survives process.exit because each line is appended synchronously.
  expect(readLog(join(folder, ".brimel", "logs"))).toMatchObject([
    { level: 40, err: "as text", msg: "a warning" },
    { level: 60, reason: { message: "nobody waited", stack: expect.any(String) }, msg: "unhandledRejection" },
    { level: 60, err: { message: "nobody caught", stack: expect.any(String) }, msg: "uncaughtException" },
    { level: 30, msg: "still running" },
  ]);
  expect(stdout).toBe("");
});

it("removes its own files once nothing was written to them for 30 days", () => {
  const logs = join(folder, "old");
  // utimesSync takes seconds, hence the division by 1000.
  const daysAgo = (days: number) => Date.now() / 1000 - days * 24 * 60 * 60;
  mkdirSync(logs);
  // This link leads nowhere. Following it would throw and stop the clean-up before the files after
  // it, so it has to be skipped and left in place.
  symlinkSync("nowhere", join(logs, "desktop-2019-12-31.log"));
  // The limit is 30 days: the log aged 31 goes and the one aged 29 stays. notes.log is old enough
  // too, but its name does not match the pattern.
  for (const [name, days] of [
    ["desktop-2020-01-01.log", 31],
    ["desktop-2020-01-02.log", 29],
    ["notes.log", 31],
  ] as const) {
    writeFileSync(join(logs, name), "");
    utimesSync(join(logs, name), daysAgo(days), daysAgo(days));
  }
  run({ BRIMEL_LOG_DIR: logs });
  const [link, ...files] = readdirSync(logs);
  expect(link).toBe("desktop-2019-12-31.log");
  // The entry in the middle is the log that this run has just opened.
  expect(files).toEqual(["desktop-2020-01-02.log", expect.stringMatching(/^desktop-/), "notes.log"]);
});

it("adds a readable copy on the developer's console", () => {
  const logs = join(folder, "elsewhere");
  const { stdout } = run({ BRIMEL_LOG_DIR: logs, BRIMEL_DEV_SERVER: "http://localhost:5173" });

  expect(stdout).toContain("for developers");
  // The same four entries as without a console: the debug line reaches standard output but not the
  // file.
  expect(readLog(logs)).toHaveLength(4);
});

it.runIf(process.platform === "linux")("makes no entries of the entries that a full disk refuses", () => {
  const logs = join(folder, "full");
  mkdirSync(logs);
  // Tomorrow's name is covered too, in case the UTC date changes before the program opens its log.
  for (const day of [0, 1]) {
    const date = new Date(Date.now() + day * 24 * 60 * 60 * 1000).toISOString().slice(0, 10);
    // /dev/full can be opened but refuses every write with ENOSPC.
    symlinkSync("/dev/full", join(logs, `desktop-${date}.log`));
  }
  const { stdout } = run({ BRIMEL_LOG_DIR: logs, BRIMEL_DEV_SERVER: "http://localhost:5173" });
  expect(stdout).toContain("still running");
  // A write error that escaped the stream would come back as an uncaught exception, be logged in
  // turn, and show up here.
  expect(stdout).not.toContain("ENOSPC");
});

it("writes to the standard error stream when there can be no log file", () => {
  // The parent is a regular file, so creating the folder fails and the logger falls back to
  // standard error.
  const { stderr } = run({ BRIMEL_LOG_DIR: join(program, "below-a-file") });
  expect(stderr).toContain("still running");
});

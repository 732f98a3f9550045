import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { buildProgram } from "./build-program";

const PROCESSES_AT_ONCE = 6;

/**
 * Ends the process for good right before the write, link, rename or removal with the number CHANGE. A program that changes
 * more than files calls `beforeChange` itself.
 */
const END_BEFORE_CHANGE = `
const fs = require("node:fs");
let left = Number(process.env.CHANGE);
globalThis.beforeChange = () => {
  if (--left === 0) process.kill(process.pid, "SIGKILL");
};
const changes = [
  [fs, ["writeSync", "writeFileSync", "renameSync", "linkSync", "rmSync", "unlinkSync"]],
  [fs.promises, ["open", "writeFile", "rename", "rm", "unlink", "cp"]],
];
for (const [holder, names] of changes) {
  for (const name of names) {
    const change = holder[name];
    holder[name] = (...args) => {
      globalThis.beforeChange();
      return change(...args);
    };
  }
}
require("node:module").syncBuiltinESMExports();
`;

export interface InterruptibleProgram {
  /**
   * Runs the program again and again, each time ending it one change later, until nothing ends it any more. `prepare`
   * makes a fresh state for a run and answers the program's arguments; these are answered run by run.
   */
  endAtEachChange(prepare: (run: number) => string[] | Promise<string[]>): Promise<string[][]>;
  remove(): void;
}

/** Makes a program of a TypeScript file, to see what is left of its work when its process ends in the middle. */
export async function buildInterruptible(entry: URL): Promise<InterruptibleProgram> {
  const { folder, file, remove } = await buildProgram(entry);
  const preload = join(folder, "end-before-change.cjs");
  writeFileSync(preload, END_BEFORE_CHANGE);

  const runUntil = async (change: number, args: string[]): Promise<"whole" | "ended"> => {
    const nodeArgs = ["--require", preload, file, ...args];
    try {
      await promisify(execFile)(process.execPath, nodeArgs, { env: { ...process.env, CHANGE: String(change) } });
      return "whole";
    } catch (error) {
      if ((error as { signal?: string }).signal === "SIGKILL") return "ended";
      throw error;
    }
  };

  return {
    async endAtEachChange(prepare) {
      const runs: string[][] = [];
      for (;;) {
        const batch = Array.from({ length: PROCESSES_AT_ONCE }, async (_, place) => {
          const change = runs.length + place + 1;
          const args = await prepare(change);
          return { args, outcome: await runUntil(change, args) };
        });
        for (const { args, outcome } of await Promise.all(batch)) {
          runs.push(args);
          if (outcome === "whole") return runs;
        }
      }
    },
    remove,
  };
}

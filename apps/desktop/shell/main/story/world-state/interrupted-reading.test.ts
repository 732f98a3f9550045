/*
 * Lets a child program be killed when only part of a chapter is stored, then merges the same
 * chapter again in this process and checks that no patch is there twice. Both work on one
 * temporary `home`, so the second ledger opens what the killed one left behind. After each step
 * `patchesAt` lists the slices with the axes of their patches.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { worldPatchAxisSchema } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { buildProgram } from "../../../../../../tests/support/build-program";
import { openWorldLedger } from "../../../../../../tests/support/world-ledger";

const PROGRAM = new URL("../../../../../../tests/support/interrupted-operations/chapter-reading.ts", import.meta.url);

/** Every axis adds one to its own count; the physical axis puts the chapter at `physicalAt`. */
const reading = (physicalAt: number) =>
  Object.fromEntries(
    worldPatchAxisSchema.options.map((axis) => {
      // An increment that is stored twice counts twice, whereas a repeated replace would leave the
      // same state.
      const patches = [{ subjectId: "贺四", path: `/${axis}`, op: "increment", value: 1, axis }];
      return [axis, { storyTime: axis === "physical" ? physicalAt : 2, title: "渡口", subjects: [], patches }];
    }),
  );

it("doubles nothing when a chapter is read again, neither after an interruption nor at another story time", async () => {
  const home = mkdtempSync(join(tmpdir(), "interrupted-reading-"));
  const program = await buildProgram(PROGRAM);
  const { signal } = spawnSync(process.execPath, [program.file, home, JSON.stringify(reading(1))]);
  program.remove();
  expect(signal).toBe("SIGKILL");

  const { worldStore, projectId, mergeChapter, database } = openWorldLedger(home);
  const patchesAt = () =>
    worldStore
      .listWorldSlices(projectId, { withPatches: true })
      .map(({ id, patches }) => [id, patches?.map(({ axis }) => axis)]);
  expect(patchesAt()).toEqual([["ep1:1", ["physical"]]]);

  // Relies on `physical` being the first of the axis options.
  const others = worldPatchAxisSchema.options.slice(1);
  await mergeChapter("ep1", reading(1));
  expect(patchesAt()).toEqual([
    ["ep1:1", ["physical"]],
    ["ep1:2", others],
  ]);
  // With story time 5 the physical patch moves from `ep1:1` to `ep1:5`; the former slice stays,
  // emptied.
  expect(await mergeChapter("ep1", reading(5))).toMatchObject({ totalPatches: 5, writeErrors: [] });
  expect(patchesAt()).toEqual([
    ["ep1:1", []],
    ["ep1:2", others],
    ["ep1:5", ["physical"]],
  ]);
  database.closeDb();
  rmSync(home, { recursive: true });
}, 60_000);

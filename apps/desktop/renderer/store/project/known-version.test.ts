/*
 * Runs the version tracking against a main process in memory and a real project file in a
 * temporary folder. Each test loads the document, writes through `ownWrite` or around it, and then
 * asks `holds` whether the window's knowledge still fits.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { knownVersionOf } from "./known-version";

let home: string;
let project: string;
let application: StoreInMemory["application"];
let desktop: BrimelDesktop;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "known-version-")));
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(project, { recursive: true });
  ({ application, desktop } = await startStoreInMemory(home));
  // Without a document, `loadDocument` would leave nothing known, and `holds` could not become
  // true.
  await desktop.ensureProjectDocument(project, {});
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

const edit = (main_goal: string) => desktop.syncField(project, "outline", { main_goal });

it("knows the window's own writes from those of others", async () => {
  const { loadDocument, ownWrite, holds } = knownVersionOf(desktop);
  // Nothing has been loaded, so the answer is false without a question to the main process.
  expect(await holds(project)).toBe(false);
  await loadDocument(project);
  expect(await holds(project)).toBe(true);

  // The three writes overlap, and each answer raises the known version by one, so it ends three
  // higher.
  await Promise.all(["寻灯", "灭灯", "点灯"].map((goal) => ownWrite(project, () => edit(goal))));
  expect(await holds(project)).toBe(true);
  await ownWrite(
    project,
    () => desktop.saveProjectMeta(project, { logline: "长夜行" }),
    ({ ok }) => ok,
  );
  expect(await holds(project)).toBe(true);

  // This write bypasses `ownWrite`, so the known version falls behind the document's.
  await edit("别人写的");
  expect(await holds(project)).toBe(false);
  await loadDocument(project);
  expect(await holds(project)).toBe(true);
});

it("sees what a program writes that knows nothing of versions", async () => {
  const { loadDocument, ownWrite, holds } = knownVersionOf(desktop);
  const file = join(project, "project.yaml");
  await loadDocument(project);
  await ownWrite(project, () => edit("寻灯"));
  // The replacement leaves version and time stamp as they were, so `lastOutsideWrite` has to give
  // it away.
  writeFileSync(file, readFileSync(file, "utf8").replace("寻灯", "寻灯记"));
  await ownWrite(project, () => desktop.syncField(project, "world_setting", { premise: "边城" }));
  expect(await holds(project)).toBe(false);
  await loadDocument(project);
  expect(await holds(project)).toBe(true);
});

it("sees another branch's document of the same number", async () => {
  const { loadDocument, ownWrite, holds } = knownVersionOf(desktop);
  const file = join(project, "project.yaml");
  const inNumber = (version: number, updated: string) =>
    readFileSync(file, "utf8")
      .replace(/version: \d+/, `version: ${version}`)
      .replace(/updated_at: .*/, `updated_at: ${updated}`);
  await loadDocument(project);
  await ownWrite(project, () => edit("寻灯"));
  // One stamp lies before `writtenFrom`, the other after `writtenUntil`, so an equal number does
  // not help.
  for (const updated of ["2020-01-01T00:00:00.000Z", "2999-01-01T00:00:00.000Z"]) {
    writeFileSync(file, inNumber(2, updated));
    expect(await holds(project)).toBe(false);
  }
});

it("does not trust a document that was read while a write was under way", async () => {
  const { loadDocument, ownWrite, holds } = knownVersionOf(desktop);
  // Not awaited on purpose: the load must begin while this write is unanswered, which leaves
  // nothing known for the answer to raise.
  const writing = ownWrite(project, () => edit("寻灯"));
  await loadDocument(project);
  await writing;
  expect(await holds(project)).toBe(false);
});

/*
 * Changes project documents through saves and behind the application's back, and compares what
 * agents, pages and loads then get. The tests share one temporary home and one built thread
 * program, but work in a folder each. 400 chapters have to make a file of at least 512 KiB, which
 * is read in the thread; three have to stay below that and are read in place. Further instances
 * over one folder play later starts, or save without filling the memory of the one under test.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { createTextThreads } from "../../ground/text-thread/text-threads";

const home = mkdtempSync(join(tmpdir(), "read-ahead-"));
let program: BuiltProgram;
beforeAll(async () => {
  program = await buildTextThread();
});
afterAll(() => {
  program.remove();
  rmSync(home, { recursive: true });
});

it("tells agents what holds of a long damaged document, and leaves the file for the load to mend", async () => {
  const documents = openProjectDocuments(home, { textThreads: createTextThreads(program.file) });
  const folder = join(home, "长夜");
  const file = join(folder, "project.yaml");
  mkdirSync(folder);
  const sample = sampleDocument({ chapters: 400 });
  documents.saveProject(folder, sample);
  // `$&` puts the matched line back, so the list begins with a text where a card belongs.
  const damaged = readFileSync(file, "utf8").replace(/^asset_cards:\n/m, "$&  - a card that is a word\n");
  writeFileSync(file, damaged);

  expect(await documents.knownProject(folder)).toEqual({
    project: expect.objectContaining({ meta: sample.meta, asset_cards: sample.asset_cards }),
  });
  expect(readFileSync(file, "utf8")).toBe(damaged);
  expect(documents.loadProjectWithQuarantine(folder).quarantined).toMatchObject({ recovered: true });

  // A text without a `meta` record is refused as a whole, so there are no valid parts to tell.
  writeFileSync(file, damaged.replace("meta:", "other:"));
  expect(await documents.knownProject(folder)).toMatchObject({ problem: "unreadable" });
});

it("leaves a short damaged document that was read ahead for the load to mend", () => {
  const documents = openProjectDocuments(home);
  const folder = join(home, "晴");
  const file = join(folder, "project.yaml");
  mkdirSync(folder);
  const sample = sampleDocument({ chapters: 3 });
  openProjectDocuments(home).saveProject(folder, sample);
  const damaged = readFileSync(file, "utf8").replace(/^asset_cards:\n/m, "$&  - a card that is a word\n");
  writeFileSync(file, damaged);

  documents.readShort(folder);
  expect(readFileSync(file, "utf8")).toBe(damaged);
  const { document, quarantined } = documents.loadProjectWithQuarantine(folder);
  expect(quarantined).toMatchObject({ recovered: true });
  expect(document?.asset_cards).toEqual(sample.asset_cards);
});

it("hands a page the long document that a load gives, also after a save", async () => {
  const documents = openProjectDocuments(home, { textThreads: createTextThreads(program.file) });
  const folder = join(home, "雨");
  mkdirSync(folder);
  const sample = sampleDocument({ chapters: 400 });
  // Holds a backslash before an n, a line separator, a real line break and a backslash at the end:
  // wrong escaping would change it.
  const synopsis = "“雨”\\n\u2028'停'了\n\\";
  openProjectDocuments(home).saveProject(folder, { ...sample, meta: { ...sample.meta, synopsis } });

  const forPage = await documents.documentForPage(folder);
  await documents.readAhead(folder);
  const loaded = documents.loadProject(folder);
  expect(loaded?.meta.synopsis).toBe(synopsis);
  expect(forPage?.decode()).toEqual(loaded);
  expect((await documents.chaptersForPage(folder))?.decode()).toMatchObject({
    episode_outlines: loaded?.episode_outlines?.map(({ id, index }) => ({ id, index })),
    novel: { chapters: loaded?.novel?.chapters.map(({ summary, ...chapter }) => chapter) },
  });
  // The save outdates what the page got, while the saved document is in memory: the page's version
  // has to be made anew.
  const saved = documents.saveProject(folder, sample);
  expect((await documents.documentForPage(folder))?.decode()).toEqual(saved);
});

it("hands a page the plan of the last start without reading it anew, unless anything has changed", async () => {
  const folder = join(home, "灯");
  const file = join(folder, "project.yaml");
  mkdirSync(folder);
  const start = (needs = {}) => openProjectDocuments(home, { textThreads: createTextThreads(program.file), ...needs });
  const first = start();
  const sample = sampleDocument({ chapters: 400 });
  first.saveProject(folder, sample);
  await first.documentForPage(folder);
  // Saved after the page got its document, so the older encoding no longer fits the file and the
  // saved document is encoded instead.
  const plan = first.saveProject(folder, { ...sample, meta: { ...sample.meta, name: "夜灯" } });
  first.keepForNextStart();

  // Its answers never come, so a document can reach the page only from the kept plan.
  const busyThreads = { answers: () => ({ next: () => new Promise(() => undefined) }) };
  expect((await start({ textThreads: busyThreads }).documentForPage(folder))?.decode()).toEqual(plan);

  /** The file keeps its length, its time of writing and its place on the disk. */
  const renameUnseen = (from: string, to: string) => {
    // Taken before the write, which changes them. Both names fill six bytes in UTF-8, and
    // overwriting keeps the inode.
    const { atime, mtime } = statSync(file);
    writeFileSync(file, readFileSync(file, "utf8").replace(from, to));
    utimesSync(file, atime, mtime);
  };
  renameUnseen("夜灯", "夜雨");
  const second = start();
  expect((await second.documentForPage(folder))?.decode()).toMatchObject({ meta: { name: "夜雨" } });

  second.keepForNextStart();
  const kept = join(home, "plan-for-next-start");
  // Half a plan must count as none, so that the file itself is read.
  truncateSync(kept, Math.floor(statSync(kept).size / 2));
  const third = start();
  expect((await third.documentForPage(folder))?.decode()).toMatchObject({ meta: { name: "夜雨" } });

  await third.readAhead(folder);
  // The page's version is now outdated and this instance has saved nothing, so it keeps no plan,
  // although it has read the whole document.
  renameUnseen("夜雨", "夜雪");
  third.keepForNextStart();
  expect((await start().documentForPage(folder))?.decode()).toMatchObject({ meta: { name: "夜雪" } });
});

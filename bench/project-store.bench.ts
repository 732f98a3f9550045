/*
 * Times loading and saving project documents on disk: twenty unchanged projects, small changes in
 * a very long one, and opening a damaged file. One set of open documents serves the loads and
 * saves, so later rounds profit from what it already knows, while each damaged file is opened
 * through a new one. The long project must be saved before the rounds that change it, since each
 * of these loads it first.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { writeYaml } from "../apps/desktop/shell/main/workspace/project-document/yaml-text";
import { openProjectDocuments } from "../tests/support/project-documents";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-project-store-bench-"));
const start = () => openProjectDocuments(home);

const folders = Array.from({ length: 20 }, (_, place) => join(home, `project-${place}`));
const text = writeYaml(sampleDocument({ chapters: 300, charactersPerChapter: 4_000 }));
for (const folder of folders) {
  mkdirSync(folder);
  writeFileSync(join(folder, "project.yaml"), text);
}
const documents = start();
// The first load of each folder happens here, outside the time, so that the measured rounds only
// meet projects loaded before.
for (const folder of folders) documents.loadProject(folder);
await measure(
  "load 20 unchanged projects",
  () => {
    for (const folder of folders) documents.loadProject(folder);
  },
  { limitMs: 200 },
);

const long = join(home, "long");
mkdirSync(long);
const file = join(long, "project.yaml");
documents.saveProject(long, sampleDocument({ chapters: 3_000, charactersPerChapter: 4_000 }));
await measure(
  "save a changed chapter title among 3,000 chapters",
  () => {
    // Each round loads what the last one saved and adds another full stop to the title, so the
    // document differs every time: after two rounds the title ends in two more than at first. A
    // fixed title would leave nothing to save from the second round on.
    const document = documents.loadProject(long);
    const [first, ...others] = document?.novel?.chapters ?? [];
    // Missing chapters would otherwise leave `first` undefined, and the round would time saving a
    // broken document.
    if (!document || !first) throw new Error("The document lost its chapters");
    const chapters = [{ ...first, title: `${first.title}。` }, ...others];
    documents.saveProject(long, { ...document, novel: { ...document.novel, chapters } });
  },
  { baseline: () => JSON.stringify(documents.loadProject(long)) },
);

await measure(
  "save a changed scene among 15,000",
  () => {
    const document = documents.loadProject(long);
    const [first, ...others] = document?.scene_graph?.nodes ?? [];
    if (!document?.scene_graph || !first) throw new Error("The document lost its scenes");
    // Only the first scene is a new object; the others are handed back as they were loaded.
    const nodes = [{ ...first, title: `${first.title}。` }, ...others];
    documents.saveProject(long, { ...document, scene_graph: { ...document.scene_graph, nodes } });
  },
  { baseline: () => JSON.stringify(documents.loadProject(long)) },
);

/**
 * The cut counts bytes, not characters, so it falls wherever 5 MiB end, even inside a character or
 * a value.
 */
const fiveMegabytes = Buffer.from(writeYaml(sampleDocument({ chapters: 1_000, charactersPerChapter: 4_000 })))
  .subarray(0, 5 * 1024 * 1024)
  .toString();
// The plan from above would be opened in its place.
rmSync(`${home}/.brimel/last-plans`, { recursive: true });
// The second case opens a quote after the cut and follows it with 1,000 lines that never close it.
for (const [damage, damaged] of [
  ["cut off", fiveMegabytes],
  ["with an open quote near its end", `${fiveMegabytes}\n        summary: "${"断了的句子\n          ".repeat(1_000)}`],
] as const) {
  await measure(
    `open a document of 5 MB ${damage}`,
    () => {
      // Every round writes the damage again and opens it with new documents, so neither a file
      // altered by the last opening nor anything kept in memory carries over. The writing is part
      // of the time.
      writeFileSync(file, damaged);
      start().loadProject(long);
    },
    { limitMs: 3000, rounds: 3, baseline: () => JSON.stringify(readFileSync(file, "utf8")) },
  );
}
rmSync(home, { recursive: true });

/*
 * Measures two lookups over many materials: listing the novels of a project, and finding the
 * stored attachment that resembles a given text. One novel supplies the data for both, as rows in
 * the library and as samples cut from its text.
 */
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { findSimilarEntry } from "../apps/desktop/shell/main/library/inbox-attachments/similar-entry";
import { openMaterialLibrary } from "../tests/support/material-library";
import { sampleNovel } from "../tests/support/sample-project";
import { measure } from "./measure";

const library = openMaterialLibrary(createTextThreads(`${import.meta.dirname}/text-thread.mjs`));
const { lane, projectDir } = library.addProject("长夜");
const novel = sampleNovel({ seed: 7, chapters: 300, charactersPerChapter: 2_000 });
library.write(`${projectDir}/materials`, "novel.txt", novel);
const { materialIndexer } = library;
const material = materialIndexer.getMaterialRow(await library.register(lane, "novel.txt"));
if (!material) throw new Error("The novel is not registered");
// Registers one novel and copies its row, which is much cheaper than taking in 500. The copies
// differ in id and path but keep the project, so the list finds them all.
for (let at = 0; at < 500; at++) {
  const provenance = { ...material.provenance, sourcePath: `materials/${at}.txt` };
  materialIndexer.upsertMaterialRow({ ...material, materialId: `mat-${String(at).padStart(12, "0")}`, provenance });
}
const list = () => materialIndexer.listMaterialSummaries("project", material.projectId);
await measure("list 500 novels of 300 chapters", list, { limitMs: 30 });
library.close();

const descriptions = Array.from({ length: 300 }, (_, at) => ({
  contentHash: String(at),
  lastSeenPath: `inbox/${at}.md`,
  derivedOf: null,
  description: "一份资料",
  generatedAt: 0,
  sample: novel.slice(at * 1_900, at * 1_900 + 8_000),
}));
const findSimilar = () => findSimilarEntry(descriptions, novel.slice(0, 8_000));
await measure("find the attachment most like a text among 300", findSimilar, { limitMs: 100 });

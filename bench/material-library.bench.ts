/*
 * Takes a novel of 3,000 chapters through its life in the material library: registered, changed,
 * checked at a start and deleted, first in a project's library and then in the shared one. Mostly
 * the longest single step counts and not the total, because that is how long others have to wait.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { vectorFor } from "../tests/support/craft-library";
import { openMaterialLibrary } from "../tests/support/material-library";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const library = openMaterialLibrary(createTextThreads(join(import.meta.dirname, "text-thread.mjs")));
const { materialIndexer, provider } = library;
provider.model = "embedder";
const vector = vectorFor("雨");
// Gives every text the same ready vector, so no model's time gets into the steps.
provider.embed = async (_, texts) => texts.map(() => vector);
const novel = sampleNovel({ seed: 7, chapters: 3_000, charactersPerChapter: 1_700 });
const { lane, projectDir } = library.addProject("长夜");

for (const [name, descriptor, folder] of [
  ["a project's", lane, join(projectDir, "materials")],
  ["the shared", { scope: "global" } as const, library.globalRoot],
] as const) {
  const file = library.write(folder, "novel.txt", novel);
  let materialId = "";
  const register = async () => {
    // Sets the id anew with each registration; the search and the deletion below use the one from
    // the latest.
    materialId = await library.register(descriptor, "novel.txt");
  };
  record({
    name: `longest step of taking a novel into ${name} library`,
    took: await longestStep(register),
    limitMs: 50,
  });
  // Adds a single chapter at the end, so all the text before it is the same as in the first
  // version.
  writeFileSync(file, `${novel}\n第三千零一章 归来\n他回来了。\n`);
  record({ name: "… of taking in its next version", took: await longestStep(register), limitMs: 50 });
  const backfill = () => materialIndexer.backfillMaterials(descriptor);
  record({ name: "… of finding nothing to do at the next start", took: await longestStep(backfill), limitMs: 50 });
  if (descriptor.scope === "global") {
    const craftIds = [`mat:${materialId}.ch7#c0`];
    await measure("find the places of a search's passages", () => materialIndexer.lookupMaterialChunkSpans(craftIds), {
      limitMs: 30,
    });
  }
  const remove = () => materialIndexer.deleteMaterialRows(materialId);
  record({ name: "… of deleting it", took: await longestStep(remove), limitMs: 50 });
}

library.close();

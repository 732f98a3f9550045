/*
 * Times registering, reindexing, looking up and deleting a long Chinese text in the material
 * library, and prints for each step how long it took and how long the event loop was held up. The
 * steps share one library and must keep their order, since the later ones use the ids that the two
 * registrations return. The assertion at the end is constant: the printed numbers are the result,
 * and the test fails only when something throws or the time runs out.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { expect, it } from "vitest";
import { buildTextThread } from "../../../../../../tests/support/build-program";
import { vectorFor } from "../../../../../../tests/support/craft-library";
import { openMaterialLibrary } from "../../../../../../tests/support/material-library";
import { createTextThreads } from "../../ground/text-thread/text-threads";

it("lag", async () => {
  const program = await buildTextThread();
  const library = openMaterialLibrary(createTextThreads(program.file));
  const para = (n: number) =>
    `这是第${n}段文字，讲的是一个很长的故事，里面有许多人物和许多事情，雨一直下个不停，街上没有人。`;
  // The paragraphs are numbered through all chapters, so that no two are alike: the first chapter
  // holds 0 to 32, the second starts at 33, and the last ends at 2999 * 33 + 32 = 98999.
  const text = Array.from(
    { length: 3000 },
    (_, c) => `第${c + 1}章 风起${c}\n${Array.from({ length: 33 }, (_, p) => para(c * 33 + p)).join("\n")}\n`,
  ).join("");
  library.write(library.globalRoot, "a.txt", text);
  const { projectDir, lane } = library.addProject("p");
  library.write(projectDir, "materials/a.txt", text);
  const measured = async (name: string, work: () => Promise<unknown>) => {
    const h = monitorEventLoopDelay({ resolution: 5 });
    h.enable();
    const t = performance.now();
    const r = await work();
    h.disable();
    // The histogram counts in nanoseconds, hence the division by 1e6 to get milliseconds.
    console.log(
      name,
      text.length,
      Math.round(performance.now() - t),
      "ms, longest",
      Math.round(h.max / 1e6),
      "p99",
      Math.round(h.percentile(99) / 1e6),
      JSON.stringify(r)?.slice(0, 100),
    );
  };
  let id = "";
  await measured("register global", async () => {
    id = await library.register({ scope: "global" }, "a.txt");
  });
  await measured("reindex again", () => library.materialIndexer.reindexMaterial(id));
  let pid = "";
  await measured("register project", async () => {
    pid = await library.register(lane, "a.txt");
  });
  await measured("spans", async () => library.materialIndexer.lookupMaterialChunkSpans([`mat:${id}.ch0#c0`]).size);
  await measured(
    "spans again",
    async () => library.materialIndexer.lookupMaterialChunkSpans([`mat:${id}.ch0#c0`]).size,
  );
  library.provider.model = "m";
  const v = vectorFor("一二三");
  // Answers after one turn of the event loop, with the same vector for each text, so the time
  // measured holds no real embedding.
  library.provider.embed = async (_, texts) => {
    await new Promise((r) => setImmediate(r));
    return texts.map(() => v);
  };
  await measured("embed project", () => library.materialIndexer.reindexMaterial(pid));
  await measured("delete project", () => library.materialIndexer.deleteMaterialRows(pid));
  await measured("delete global", () => library.materialIndexer.deleteMaterialRows(id));
  expect(1).toBe(1);
  library.close();
  program.remove();
}, 200_000);

/*
 * Drives the built application through its window bridge over a project of 50 chapters: it scans
 * them, lets a scripted model judge one rule, and mends two chapters. What the scan returns is
 * held against the report on disk. After the mending, files, report entries, history and ledgers
 * are held against copies taken before it. These comparisons go by position, so the file list and
 * the report must name the chapters in the same order.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import type { LintFullReport } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { startModelServer } from "../support/model-server";
import { makeSampleProject } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

/** Nothing of it is a fault: breaks between scenes, and signs that are joined by a character that nobody sees. */
const SOUND = "\n——————————\n\n她发来👨‍👩‍👧和❤️‍🔥。\n\n…………\n";
/** A habit that a model is to judge, and what is mended without asking. */
const faults = (invisible: string, dots: string) =>
  `${SOUND}\n他不是害怕，而是愤怒。\n\n她把伞收${invisible}了起来${dots}又撑开。\n`;
/**
 * Holds a zero-width space inside a phrase and three ellipsis characters in a row. Mending should
 * give faults("", "……"), which has no such space and two ellipses, while SOUND and the sentence
 * for the model stay as they are.
 */
const FAULTS = faults("\u200B", "………");

test("a manuscript is scanned, judged and mended from the window", async () => {
  const home = temporaryHome();
  const folder = join(home, "Documents", "Tessary", "雾江灯谱");
  const { novel } = makeSampleProject({ folder, chapters: 50 });
  const files = (novel?.chapters ?? []).map(({ sections }) => join(folder, sections[0]?.content_file ?? ""));
  // Appending leaves the generated chapter in front, so the faults sit at the end of each file.
  for (const file of files) writeFileSync(file, FAULTS, { flag: "a" });
  const server = await startModelServer();
  storeModelKey(home, server);
  const application = await startBuiltApplication({ home });
  try {
    const { page } = application;
    const scan = await page.evaluate(async (projectPath) => {
      const api = window.brimelDesktop;
      await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
      return api.lintScanFull({ projectPath });
    }, folder);
    if (!scan.ok) throw new Error(scan.message);
    const storedReport = (): LintFullReport =>
      JSON.parse(readFileSync(join(folder, ".brimel", "lint", "full-report.json"), "utf8"));
    // The loop at the end pairs files with report entries by index and relies on this order.
    expect(scan.report.chapters.map(({ chapterId }) => chapterId)).toEqual(novel?.chapters.map(({ id }) => id));
    expect(storedReport()).toEqual(scan.report);

    const judged = scan.report.chapters[0]?.issues.find(({ review }) => review === "agent")?.ruleId ?? "";
    const verdict = { ruleId: judged, truePositiveRatio: 0.9, note: "直接写他做了什么" };
    // The reply has to be scripted before lintClassify asks for it.
    server.script(JSON.stringify({ verdicts: [verdict] }));
    const judgement = await page.evaluate((projectPath) => window.brimelDesktop.lintClassify({ projectPath }), folder);
    expect(judgement).toMatchObject({ verdicts: [verdict], degraded: false });

    // Positions 20 and 21 are taken, two chapters out of 50, which is why two results are expected
    // below.
    const chosen = new Set(scan.chapterFiles.slice(20, 22).map(({ chapterId }) => chapterId));
    const patches = scan.fixPatches.filter(({ chapterId }) => chosen.has(chapterId));
    // Read as bytes before the mending, so that even a changed line ending in an untouched chapter
    // would show.
    const former = files.map((file) => readFileSync(file));
    const mended = await page.evaluate((input) => window.brimelDesktop.lintApplyFix(input), {
      projectPath: folder,
      patches,
    });
    expect(mended).toMatchObject({ ok: true, results: [{ written: true }, { written: true }] });
    const report = storedReport();
    for (const [at, file] of files.entries()) {
      const chapter = report.chapters[at];
      if (!chosen.has(chapter?.chapterId ?? "")) {
        expect(readFileSync(file)).toEqual(former[at]);
        expect(chapter).toEqual(scan.report.chapters[at]);
        continue;
      }
      // Swapping the whole block in the former text gives the exact expected file, so a change
      // anywhere else in the chapter fails too.
      expect(readFileSync(file, "utf8")).toBe(former[at]?.toString().replace(FAULTS, faults("", "……")));
      // History mirrors the path of the chapter inside the project, as a folder with a file for
      // each version; one of them must equal the text before the mending.
      const versions = join(folder, ".brimel", "history", relative(folder, file));
      expect(readdirSync(versions).map((name) => readFileSync(join(versions, name)))).toContainEqual(former[at]);
      const ledger = join(folder, ".brimel", "lint", `${chapter?.chapterId}.json`);
      expect(JSON.parse(readFileSync(ledger, "utf8"))).toEqual(chapter);
    }
  } finally {
    // The application goes first, since a running one could still hold or write files in the home
    // that is deleted last.
    await application.kill();
    await server.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
});

/*
 * Measures the materials page of the built application: how soon the rows of a large shared
 * library are on the screen, and how long an import of many files takes. A copy of the build gets
 * its page bridge wrapped, so that the shared list is a fixed answer while the project's list
 * stays real and is counted. The import comes last and adds to the project, which until then is
 * empty.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { MaterialSummary } from "@tessary/shared-contracts";
import { startBuiltApplication } from "../tests/support/built-application";
import { record } from "./measure";

const { default: buildWhatChanged } = await import(pathToFileURL(resolve("scripts/build/build-what-changed.mjs")).href);
buildWhatChanged();
const built = resolve("apps/desktop/dist");
const home = mkdtempSync(join(tmpdir(), "tessary-materials-page-bench-"));

// The library of all projects holds 2,000 materials; that of the project is the real one, and each of its readings is counted.
const library = Array.from(
  { length: 2_000 },
  (_, at): MaterialSummary => ({
    materialId: `mat-${String(at).padStart(12, "0")}`,
    scope: "global",
    projectId: null,
    kind: "prose",
    name: `夜航船 第 ${at} 卷`,
    format: "txt",
    status: at % 5 === 0 ? "low-confidence" : "ready",
    medium: "novel_text",
    tier: "original",
    author: "张岱",
    lang: null,
    originDate: null,
    sourcePath: `global/${at}.txt`,
    ingestedAt: "2031-01-02T03:04:05.000Z",
    charCount: 400_000 + at,
    scanned: false,
    nonUtf8: at % 7 === 0,
    parseNotes: at % 7 === 0 ? ["编码可疑"] : [],
    chapterCount: at % 300,
    chapterMethod: "regex",
    chapterConfidence: "high",
  }),
);
const buildDir = join(home, "application");
cpSync(join(built, "renderer"), join(buildDir, "renderer"), { recursive: true });
mkdirSync(join(buildDir, "page-bridge"));
/**
 * The script is put in parentheses below and called as an expression, where a closing semicolon
 * would be a syntax error.
 */
const bridge = readFileSync(join(built, "page-bridge", "page-bridge.js"), "utf8")
  .trim()
  .replace(/;$/, "");
// The wrapper takes the same `wire`, hands it to the real bridge and replaces just
// `listMaterials`. The counter lies on `globalThis`, where `readings` can fetch it from outside.
writeFileSync(
  join(buildDir, "page-bridge", "page-bridge.js"),
  `(wire) => {
    const real = (${bridge})(wire);
    globalThis.readings = 0;
    const listMaterials = (lane) => {
      if (lane.scope === "global") return Promise.resolve(${JSON.stringify(library)});
      globalThis.readings++;
      return real.listMaterials(lane);
    };
    return { ...real, listMaterials };
  }`,
);

const { page, kill } = await startBuiltApplication({ home, buildDir });
await page.getByRole("button", { name: "New Project" }).click();
await page.keyboard.type("长夜");
await page.keyboard.press("Enter");
await page.getByRole("button", { name: "Materials", exact: true }).click();
await page.getByRole("tab", { name: "This project" }).waitFor();

const timesToRows: number[] = [];
for (let round = 0; round < 5; round++) {
  await page.getByRole("tab", { name: "This project" }).click();
  // The rows of the previous round have to be gone first, or the loop below would find an old
  // article and measure nothing.
  await page.getByRole("article").first().waitFor({ state: "detached" });
  // The clock runs inside the page, so the driver's messages back and forth do not count.
  const took = await page.evaluate(async () => {
    const tab = [...document.querySelectorAll<HTMLElement>("[role=tab]")].find((tab) => tab.matches(":last-child"));
    const begin = performance.now();
    tab?.click();
    // Looks again in a new task each time, which leaves the page free to render in between. The
    // wait after it adds the frame in which the rows are drawn.
    while (!document.querySelector("article")) await new Promise((resolve) => setTimeout(resolve));
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - begin;
  });
  timesToRows.push(took);
}
/**
 * The median of five rounds: of 40, 45, 50, 60 and 200 ms it takes 50, so one slow round does no
 * harm.
 */
const [, , took = 0] = timesToRows.sort((a, b) => a - b);
record({ name: "first rows of 2,000 materials on the screen", took, limitMs: 100 });

// Back to the project's own list, whose readings are the ones counted during the import.
await page.getByRole("tab", { name: "This project" }).click();
const files = Array.from({ length: 250 }, (_, at) => join(home, `讲义 ${at}.txt`));
// The path is part of the text, so no two files have the same content.
for (const file of files) writeFileSync(file, `先压后扬。${file}\n`.repeat(50));
const devTools = await page.context().newCDPSession(page);
const { root } = await devTools.send("DOM.getDocument");
/**
 * Finds the file input by the kinds it accepts. Setting its files through the protocol needs only
 * their paths and opens no system dialog.
 */
const input = await devTools.send("DOM.querySelector", { nodeId: root.nodeId, selector: "input[accept*=epub]" });
const readings = () => page.evaluate(() => (globalThis as unknown as { readings: number }).readings);
/**
 * Taken just before the import, because opening the page and changing tabs may already have read
 * the list.
 */
const before = await readings();
const begin = performance.now();
await devTools.send("DOM.setFileInputFiles", { ...input, files });
await page.getByText("Imported 250").waitFor({ timeout: 300_000 });
const imported = performance.now() - begin;
record({ name: `import of 250 files, the list read ${(await readings()) - before} times`, took: imported });

await kill();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });

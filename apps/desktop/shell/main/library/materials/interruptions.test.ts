/*
 * Ends an import, the reingestion of a changed source and a deletion at one change after another,
 * and checks what the next start makes of the remains. beforeAll prepares one library folder and
 * builds the two programs that the tests share. eachEndOf copies that folder for each run, has the
 * operation interrupted in the copy, then opens it, runs the backfill and hands the library to the
 * test's checks.
 */
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { buildInterruptible, type InterruptibleProgram } from "../../../../../../tests/support/interrupted-process";
import {
  type MaterialLibrary,
  openMaterialLibrary,
  SHORT_NOVEL,
} from "../../../../../../tests/support/material-library";
import { createTextThreads, type TextThreads } from "../../ground/text-thread/text-threads";

// Dozens of processes, on a machine that may have other work.
vi.setConfig({ testTimeout: 300_000, hookTimeout: 300_000 });

const folder = mkdtempSync(join(tmpdir(), "material-interruptions-"));
const original = join(folder, "original");
/**
 * The fourth chapter makes the old and the new state differ in their number of passages, 3 against
 * 4.
 */
const NEXT_VERSION = `${SHORT_NOVEL}第四章 天明\n天亮了。\n`;
let program: InterruptibleProgram;
let textThread: BuiltProgram;
let textThreads: TextThreads;
let materialId: string;

beforeAll(async () => {
  [program, textThread] = await Promise.all([
    buildInterruptible(
      new URL("../../../../../../tests/support/interrupted-operations/material-operations.ts", import.meta.url),
    ),
    buildTextThread(),
  ]);
  textThreads = createTextThreads(textThread.file);
  const library = openAt(original);
  // Lies outside the global materials folder, for the import test to bring in.
  library.write(original, "下载/b.txt", SHORT_NOVEL);
  library.write(library.globalRoot, "a.txt", SHORT_NOVEL);
  materialId = await library.register({ scope: "global" }, "a.txt");
  // Has to follow the registration, which writes the derived text that is corrected here.
  correct(library.globalRoot);
  library.close();
  // A thread may still be writing the log into the database.
  await vi.waitFor(() => expect(existsSync(join(original, "data", "projects.db-wal"))).toBe(false));
});
afterAll(() => {
  program.remove();
  textThread.remove();
  rmSync(folder, { recursive: true });
});

const derivedOf = (root: string, name: string) => join(root, ".derived", `${name}.md`);
function correct(root: string): void {
  const derived = derivedOf(root, "a");
  writeFileSync(derived, readFileSync(derived, "utf8").replace("街上没有人", "街上空无一人"));
}

/** The clock of a busy machine can stand still between the text's copy and this. */
function changeSource(root: string): void {
  const source = join(root, "a.txt");
  writeFileSync(source, NEXT_VERSION);
  const { atime, mtime } = statSync(source);
  // With equal times on both files, a comparison of their times cannot show that the source is the
  // newer one.
  for (const file of [source, derivedOf(root, "a")]) utimesSync(file, atime, mtime);
}

function openAt(home: string): MaterialLibrary {
  const library = openMaterialLibrary(textThreads, home);
  library.provider.model = "embedder";
  return library;
}

/** A thread that looks into the closed database makes them for a moment. */
const IN_USE = /-(?:wal|shm)$/;

/** What is left of the operation, as the next start finds it and sets it right. */
async function eachEndOf(operation: string, look: (library: MaterialLibrary) => void, file = ""): Promise<void> {
  // The callback prepares a fresh copy and returns the arguments for one run. The same arguments
  // come back in `runs`, which is why the home folder is the first entry of each.
  const runs = await program.endAtEachChange((run) => {
    const home = join(folder, operation, String(run));
    cpSync(original, home, { recursive: true, filter: (path) => !IN_USE.test(path) });
    if (operation === "reingest") changeSource(join(home, ".brimel/materials"));
    return [home, textThread.file, operation, file, materialId];
  });
  // Without this the loop below could pass by checking nothing.
  expect(runs.length).toBeGreaterThan(5);
  for (const [home = ""] of runs) {
    const library = openAt(home);
    // The checks follow the backfill, so an interrupted run may leave a half-done state on disk as
    // long as this call settles it.
    await library.materialIndexer.backfillGlobalMaterials();
    look(library);
    library.close();
  }
}

/** The text of each passage that a search finds, and whether it has its vector. */
const passagesOf = ({ database }: MaterialLibrary, id: string): string[] =>
  database
    .getDb()
    .prepare<[string], string>(
      `SELECT body_text FROM tessary_craft_entry JOIN tessary_craft_vec ON vector_id = tessary_craft_entry.craft_id
       WHERE tessary_craft_entry.craft_id LIKE ? ORDER BY tessary_craft_entry.craft_id`,
    )
    .pluck()
    .all(`mat:${id}.%`);
/**
 * No history gives an empty string, and several versions are joined by commas. A comparison of the
 * whole string with one text therefore also demands that there is just one version.
 */
const historyOf = (root: string, path: string): string => {
  const versions = join(root, ".brimel/history", path);
  return existsSync(versions)
    ? readdirSync(versions)
        .map((name) => readFileSync(join(versions, name), "utf8"))
        .join()
    : "";
};

it("imports a file whole or not at all", async () => {
  const outcomes = new Set<string>();
  await eachEndOf(
    "import",
    (library) => {
      const imported = library.materialIndexer.listMaterialSummaries("global").find(({ name }) => name === "b");
      const sources = readdirSync(library.globalRoot).filter((name) => !name.startsWith("."));
      // Sums up one end as the visible source files and the number of passages that have a vector,
      // or undefined where no material is registered.
      outcomes.add(`${sources} ${imported && passagesOf(library, imported.materialId).length}`);
      if (imported) expect(readFileSync(join(library.globalRoot, "b.txt"), "utf8")).toBe(SHORT_NOVEL);
    },
    "下载/b.txt",
  );
  // The set keeps the order of first appearance: nothing imported, then the file with all three
  // passages. A file without its record, or a record with fewer passages, would add a third
  // outcome.
  expect([...outcomes]).toEqual(["a.txt undefined", "a.txt,b.txt 3"]);
});

it("takes in a changed source without losing what the author has corrected", async () => {
  // Unlike the import, this has a single permitted outcome: wherever the run ended, the backfill
  // must complete the new version.
  await eachEndOf("reingest", (library) => {
    expect(passagesOf(library, materialId).at(-1)).toContain("天亮了。");
    expect(passagesOf(library, materialId)).toHaveLength(4);
    expect(readFileSync(derivedOf(library.globalRoot, "a"), "utf8")).toContain("天亮了。");
    // The new text takes the place of the corrected one, so the correction has to be found in the
    // history.
    expect(historyOf(library.globalRoot, ".derived/a.md")).toContain("街上空无一人");
  });
});

it("deletes a material with all its passages, and keeps its files in the history", async () => {
  const outcomes = new Set<string>();
  await eachEndOf("delete", (library) => {
    const isThere = library.materialIndexer.getMaterialRow(materialId) !== undefined;
    outcomes.add(
      `${isThere} ${existsSync(join(library.globalRoot, "a.txt"))} ${passagesOf(library, materialId).length}`,
    );
    if (!isThere) expect(historyOf(library.globalRoot, "a.txt")).toBe(SHORT_NOVEL);
    const corrected = derivedOf(library.globalRoot, "a");
    // The corrected text may be in its place or in the history, depending on when the run ended,
    // and either will do. A missing file adds only the word `false` to the joined text.
    const texts = [
      historyOf(library.globalRoot, ".derived/a.md"),
      existsSync(corrected) && readFileSync(corrected, "utf8"),
    ];
    expect(texts.join()).toContain("街上空无一人");
  });
  // The record, the source file and the passages must go together; a record without its file, or
  // passages without a record, would show up as a further outcome.
  expect([...outcomes]).toEqual(["true true 3", "false false 0"]);
});

/*
 * Checks the local history on real files: which texts get a copy, when, how many stay, and what
 * must not be touched. Each test has its own temporary project. The helpers save as the program
 * would and read the copies back from .brimel/history, where each file has a folder named after
 * its path.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { findProjectRootFor } from "./find-project-root";
import { keepSavedText, snapshotToLocalHistory, snapshotTreeToLocalHistory } from "./local-history";

let project: string;
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "local-history-"));
  write("project.yaml", "");
});
afterEach(() => rmSync(project, { recursive: true }));

function write(path: string, content: string): string {
  const file = join(project, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

/**
 * The names are times of fixed width, so sorting puts the oldest first. For a folder of the
 * project, this gives the names below it instead.
 */
function versions(path: string): string[] {
  const folder = join(project, ".brimel", "history", path);
  const names = existsSync(folder) ? readdirSync(folder).sort() : [];
  return names.filter((name) => name !== "last-saved.md");
}

/**
 * Changes the file's time and not its name, since the pause between copies is measured by the
 * former. The copy must exist already.
 */
function ageNewest(path: string, minutes: number): void {
  const moment = Date.now() / 1000 - minutes * 60;
  utimesSync(join(project, ".brimel", "history", path, versions(path).at(-1)!), moment, moment);
}

/**
 * The order matters: the snapshot copies what is still on disk, so it must come before the write,
 * and the text counts as saved only after it.
 */
function save(file: string, text: string): void {
  snapshotToLocalHistory(project, file, text);
  writeFileSync(file, text);
  keepSavedText(file);
}

const textsOf = (path: string) =>
  [...versions(path), "last-saved.md"].map((name) =>
    readFileSync(join(project, ".brimel/history", path, name), "utf8"),
  );

it("keeps the text that a save replaces, at most once in ten minutes", () => {
  const chapter = write("chapters/001.md", "初稿");
  save(chapter, "二稿");
  ageNewest("chapters/001.md", 9);
  snapshotToLocalHistory(project, chapter, "三稿");
  expect(versions("chapters/001.md")).toHaveLength(1);

  // Nine minutes were too few for another copy, eleven are enough. The copy holds 二稿, which is on
  // disk, and not the incoming 三稿.
  ageNewest("chapters/001.md", 11);
  snapshotToLocalHistory(project, chapter, "三稿");
  const [first, second] = versions("chapters/001.md").map((name) =>
    readFileSync(join(project, ".brimel/history/chapters/001.md", name), "utf8"),
  );
  expect([first, second]).toEqual(["初稿", "二稿"]);
  expect(versions("chapters/001.md")[0]).toMatch(/^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.md$/);
  expect(readFileSync(join(project, ".brimel", ".gitignore"), "utf8").trim()).toBe("*");
});

it("keeps what another program wrote between two saves, and what it wrote over", () => {
  const chapter = write("chapters/001.md", "初稿");
  save(chapter, "二稿");
  writeFileSync(chapter, "别处写的一稿");
  expect(textsOf("chapters/001.md")).toEqual(["初稿", "二稿"]);
  save(chapter, "三稿");
  save(chapter, "四稿");
  // The foreign text is copied at once, although the last copy is only moments old. 三稿 is missing
  // because it was the program's own and was replaced within the ten minutes.
  expect(textsOf("chapters/001.md")).toEqual(["初稿", "二稿", "别处写的一稿", "四稿"]);
});

// With the file gone, there is nothing on disk to copy: 二稿 can come only from the text that was
// kept as last saved.
it("keeps the last text of a chapter that another program deleted when the next one gets its name", () => {
  const chapter = write("chapters/001.md", "初稿");
  save(chapter, "二稿");
  rmSync(chapter);
  for (const text of ["新的一章", "新的一章，续"]) save(chapter, text);
  expect(textsOf("chapters/001.md")).toEqual(expect.arrayContaining(["初稿", "二稿"]));
});

it("writes its copy over no file of the author's that a received project has a link to", () => {
  const outside = write("outside.md", "作者的");
  const chapter = write("chapters/001.md", "初稿");
  save(chapter, "二稿");
  const copy = join(project, ".brimel/history/chapters/001.md/last-saved.md");
  // A plain write would follow the link and end up in the author's file, so the link itself has to
  // be replaced.
  rmSync(copy);
  symlinkSync(outside, copy);
  save(chapter, "三稿");
  expect(readFileSync(outside, "utf8")).toBe("作者的");
});

// A big cut is copied without waiting, but it must be big both in bytes and in share. From 5,000
// to 3,100 loses 38 percent but just 1,900 bytes; from 100,000 to 81,000 loses 19,000 bytes but
// just 19 percent. Neither is copied.
it.each([
  [10_000, 7_000, true],
  [10_000, 8_500, false],
  [5_000, 2_900, true],
  [5_000, 3_100, false],
  [100_000, 81_000, false],
])("a save right after the last copy, from %i bytes to %i: copied %s", (size, next, isCopied) => {
  const chapter = write("chapter.md", "x".repeat(size));
  snapshotToLocalHistory(project, chapter);
  snapshotToLocalHistory(project, chapter, "x".repeat(next));
  expect(versions("chapter.md")).toHaveLength(isCopied ? 2 : 1);
});

it("keeps the last twenty versions, however quickly they came", () => {
  const chapter = write("chapter.md", "");
  for (let version = 1; version <= 22; version++) {
    writeFileSync(chapter, String(version));
    snapshotToLocalHistory(project, chapter);
  }
  const kept = versions("chapter.md").map((name) =>
    readFileSync(join(project, ".brimel/history/chapter.md", name), "utf8"),
  );
  // Of the texts 1 to 22 the first two are dropped, leaving 3 to 22. Copies made in quick
  // succession must still keep separate names and their order.
  expect(kept).toEqual(Array.from({ length: 20 }, (_, at) => String(at + 3)));
});

it("keeps what is replaced when the clock was set back", () => {
  const chapter = write("chapters/001.md", "初稿");
  const kept = () =>
    versions("chapters/001.md").map((name) =>
      readFileSync(join(project, ".brimel/history/chapters/001.md", name), "utf8"),
    );
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2036-01-01") });
  onTestFinished(() => void vi.useRealTimers());
  // Fills the history to its limit with copies from the later date. By name, whatever is written
  // after the clock goes back sorts before them and would be the first to be dropped.
  for (let at = 0; at < 20; at++) snapshotToLocalHistory(project, chapter);
  vi.setSystemTime(new Date("2026-01-01"));
  for (const text of ["二稿", "三稿"]) {
    writeFileSync(chapter, text);
    snapshotToLocalHistory(project, chapter);
  }
  expect(kept()).toHaveLength(20);
  expect(kept()).toEqual(expect.arrayContaining(["二稿", "三稿"]));

  snapshotToLocalHistory(project, chapter, "四稿");
  writeFileSync(chapter, "四稿");
  // Now the copies lie ahead of the clock, which must not make them count as too recent for
  // another one.
  vi.setSystemTime(new Date("2025-01-01"));
  snapshotToLocalHistory(project, chapter, "五稿");
  expect(kept()).toContain("四稿");
});

it("clears no folder of the author's that a received project has a link to", () => {
  // More than the twenty that a history keeps, so clearing old copies through the link would show
  // as missing pictures.
  for (let picture = 0; picture < 25; picture++) write(`pictures/${picture}.png`, "");
  mkdirSync(join(project, ".brimel", "history"), { recursive: true });
  symlinkSync(join(project, "pictures"), join(project, ".brimel", "history", "chapter.md"));
  snapshotToLocalHistory(project, write("chapter.md", "text"));
  expect(readdirSync(join(project, "pictures"))).toHaveLength(25);
});

it("copies texts of the work and nothing else", () => {
  const outside = join(dirname(project), "elsewhere.md");
  for (const path of ["notes.MD", "cover.png", ".brimel/agent/session.yaml", "old.md/kept.txt"]) {
    snapshotToLocalHistory(project, write(path, "text"));
  }
  // One byte more than 5 MiB, which is too long for a copy.
  snapshotToLocalHistory(project, write("long.txt", "x".repeat(5 * 1024 * 1024 + 1)));
  snapshotToLocalHistory(project, outside);
  snapshotToLocalHistory(project, join(project, "missing.md"));
  snapshotToLocalHistory(project, join(project, "old.md"));
  expect(readdirSync(join(project, ".brimel", "history")).sort()).toEqual(["notes.MD", "old.md"]);
  // The folder old.md has the name of a text but gets no copy itself; its place in the history is
  // there for the file inside it.
  expect(versions("old.md")).toEqual(["kept.txt"]);
});

it("keeps every text of a folder that goes", async () => {
  for (let chapter = 0; chapter < 250; chapter++) write(`old/part/${chapter}.md`, `text ${chapter}`);
  write("old/.hidden/note.md", "");
  write("old/node_modules/readme.md", "");
  // Has to be awaited before the folder is removed, or texts not yet copied would be lost.
  await snapshotTreeToLocalHistory(project, join(project, "old"));
  rmSync(join(project, "old"), { recursive: true });
  expect(versions("old")).toEqual(["part"]);
  expect(versions("old/part")).toHaveLength(250);
  const [last = ""] = versions("old/part/249.md");
  expect(readFileSync(join(project, ".brimel/history/old/part/249.md", last), "utf8")).toBe("text 249");
});

it("finds the project of a file by the document above it", () => {
  const older = join(project, "series", "older");
  write("series/older/project.json", "{}");
  // The nearest document above wins, and the folders between need not exist.
  expect(findProjectRootFor(join(older, "a", "b", "c", "note.md"))).toBe(older);
  expect(findProjectRootFor(join(project, "chapters", "001.md"))).toBe(project);
  // The search begins in the folder above the given path, so a project's own folder belongs to the
  // project around it.
  expect(findProjectRootFor(older)).toBe(project);
  expect(findProjectRootFor(join(tmpdir(), "note.md"))).toBeNull();
});

/*
 * Runs file moves against real folders in a temporary home, which holds a project, a file outside
 * it and a `.git/config`. A crash is staged by writing by hand what it would leave: a note in the
 * home and a workshop in the project. `finishInterruptedMoves` then has to complete the change or
 * leave the files as they were. What it logs goes to `entries`, which the tests share and which is
 * therefore emptied before each.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createFileMoves, type FileMoves } from "./move-into-place";

/**
 * Must be 36 characters of lowercase hex digits and hyphens: folders of another name are not taken
 * for workshops.
 */
const id = "0f8fad5b-d9cb-469f-a165-70867728950e";
const { log, entries } = createRecordedLog();
let home: string;
let project: string;
let fileMoves: FileMoves;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "moves-"));
  project = join(home, "Tessary", "长夜");
  fileMoves = createFileMoves(home, log);
  entries.length = 0;
  write(".ssh/id", "钥匙");
  write("Tessary/长夜/一.md", "旧");
  write("Tessary/长夜/二.md", "旧");
  write("Tessary/长夜/.git/config", "");
});
afterEach(() => rmSync(home, { recursive: true }));

function write(path: string, text: string) {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
}
const read = (path: string) => readFileSync(join(home, path), "utf8");
const intend = (...moves: object[]) =>
  write(`.brimel/intents/${id}.json`, JSON.stringify({ moves, withRepositoryFiles: false }));

it("finishes what a crash interrupted, also when the folder was moved since", () => {
  // The first move names no `former`, so it is due as long as `a` waits. The second expects no
  // file at its place, but 二.md holds "旧": its fingerprint is not null, and `b` is left unused.
  // The third empties its place, and the folder 旧 goes with its last file.
  intend({ path: "一.md", fresh: "a" }, { path: "二.md", fresh: "b", former: null }, { path: "旧/三.md", fresh: null });
  write(`Tessary/长夜/.brimel/restore/${id}/a`, "新");
  write(`Tessary/长夜/.brimel/restore/${id}/b`, "新");
  write("Tessary/长夜/旧/三.md", "旧");
  renameSync(project, join(home, "搬走"));

  // Starts in a subfolder, so the workshop is found only by looking through the folders above.
  fileMoves.finishInterruptedMoves(join(home, "搬走", "章节"));
  // The second file was another one when the change began.
  expect([read("搬走/一.md"), read("搬走/二.md")]).toEqual(["新", "旧"]);
  for (const gone of ["搬走/旧", "搬走/.brimel/restore", `.brimel/intents/${id}.json`]) {
    expect(existsSync(join(home, gone))).toBe(false);
  }
});

it("obeys no plan that came with a folder, or with one around it", () => {
  const plan = [
    { path: "钥匙", fresh: "../../../../../.ssh" },
    { path: ".git/config", fresh: "config" },
  ];
  const places = ["Tessary/长夜/.brimel/restore", "Tessary/长夜/.brimel/unfinished-save", "Tessary/.brimel/restore"];
  for (const place of places) {
    write(`${place}/plan.json`, JSON.stringify(plan));
    write(`${place}/config`, "[core]\nfsmonitor = touch /tmp/gotcha");
    // Without a note of ours the name of a workshop means nothing.
    write(`${place}/${id}/plan.json`, JSON.stringify(plan));
  }
  fileMoves.finishInterruptedMoves(project);
  expect([read(".ssh/id"), read("Tessary/长夜/.git/config")]).toEqual(["钥匙", ""]);
  for (const place of places) expect(existsSync(join(home, place))).toBe(false);
  // One warning for each place: removing it takes the nested workshop along, so nothing is left to
  // report.
  expect(entries).toHaveLength(places.length);
  expect(entries[0]).toMatchObject({ level: 40, msg: expect.stringContaining("came with the project") });
});

it.each(["../../.ssh/id", "链接/id", ".git/config", "链接二/config", ".brimel/history/一.md", "", "."])(
  "neither begins nor finishes a change of %j",
  (path) => {
    symlinkSync(join(home, ".ssh"), join(project, "链接"));
    symlinkSync(".git", join(project, "链接二"));
    const workshop = fileMoves.openWorkshop(project, "restore");
    writeFileSync(join(workshop.path, "a"), "新");
    const moves = [
      { path: "一.md", fresh: "a" },
      { path, fresh: null },
    ];
    // Every path is checked before the note is written or a file moved, so the valid move of 一.md
    // must not happen either.
    expect(() => fileMoves.moveIntoPlace(workshop, moves)).toThrow();

    write(`.brimel/intents/${workshop.id}.json`, JSON.stringify({ moves, withRepositoryFiles: false }));
    fileMoves.finishInterruptedMoves(project);
    expect([read(".ssh/id"), read("Tessary/长夜/.git/config"), read("Tessary/长夜/一.md")]).toEqual(["钥匙", "", "旧"]);
    expect(entries).toMatchObject([{ msg: "interrupted change of files could not be finished" }]);
    // Reading a note that does not fit removes it, so the workshop left behind no longer counts as
    // waiting.
    expect(fileMoves.isWaiting(project, "restore")).toBe(false);
  },
);

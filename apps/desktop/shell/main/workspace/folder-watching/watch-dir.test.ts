/*
 * Checks what a folder watch tells its callback about a real tree on disk: single files, whole
 * folders that move or vanish, and the watched folder itself leaving and returning. Reports are
 * collected as text such as "change chapters/1.md", and each step waits for exactly its own before
 * the next begins.
 */
import { chmodSync, linkSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type FolderWatch, watchDir } from "./watch-dir";

let home: string;
let project: string;
let watch: FolderWatch;
let told: string[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "watch-dir-"));
  project = join(home, "长夜");
  mkdirSync(join(project, "chapters", "卷一"), { recursive: true });
  for (const name of ["1.md", "2.md", "卷一/3.md"]) writeFileSync(join(project, "chapters", name), "雨");
  told = [];
  watch = watchDir(project, (change, path) => told.push(`${change} ${path}`));
});
afterEach(async () => {
  await watch.close();
  rmSync(home, { recursive: true });
});

const hears = async (...changes: string[]) => {
  // Sorted on both sides, because the order of reports is not part of the promise. The list only
  // grows while waiting, so one report too many makes the wait run out.
  await vi.waitFor(() => expect([...told].sort()).toEqual(changes.sort()), { timeout: 20_000 });
  told.length = 0;
};

it("tells of each file that another program adds, changes, moves or deletes, and of no other", async () => {
  const chapter = (name: string) => join(project, "chapters", name);
  writeFileSync(chapter("1.md"), "灯");
  writeFileSync(chapter(".2.md.tmp"), "岛");
  // The hidden name is never told. The chapter gets another inode under a name already known,
  // which makes it a "change" and not an "add".
  renameSync(chapter(".2.md.tmp"), chapter("2.md"));
  await hears("change chapters/1.md", "change chapters/2.md");

  // A second name and other permissions leave the text as it is.
  linkSync(chapter("1.md"), join(home, "copy.md"));
  // Neither step touches size, modification time or inode, the three things a file's state is made
  // of. A false report would spoil the next list.
  chmodSync(chapter("1.md"), 0o600);
  // A move has no report of its own: everything under the old name is unlinked, and everything
  // under the new one added.
  renameSync(chapter("卷一"), chapter("卷二"));
  await hears(
    ...["unlink chapters/卷一", "unlink chapters/卷一/3.md"],
    ...["add chapters/卷二", "add chapters/卷二/3.md"],
  );

  writeFileSync(chapter("卷二/3.md"), "夜深了");
  await hears("change chapters/卷二/3.md");
  rmSync(join(project, "chapters"), { recursive: true });
  await hears(
    ...["unlink chapters", "unlink chapters/1.md", "unlink chapters/2.md"],
    ...["unlink chapters/卷二", "unlink chapters/卷二/3.md"],
  );
});

it("goes on when the folder comes back, also after an empty one lay in its place", async () => {
  // The folder itself is compared by inode at least every two seconds. Its loss is told once,
  // without a name.
  renameSync(project, join(home, "away"));
  await hears("change undefined");
  // An empty folder in the same place has another inode, so it counts as a new arrival.
  mkdirSync(project);
  await hears("change undefined");
  rmSync(project, { recursive: true });
  renameSync(join(home, "away"), project);
  await hears("change undefined");
  // A named report again shows that the tree was read anew and is followed file by file.
  writeFileSync(join(project, "chapters", "1.md"), "灯");
  await hears("change chapters/1.md");
});

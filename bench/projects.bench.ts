/*
 * Times listing the registered projects and saving a version of a large one, both asked of an
 * application that runs in memory. A first application registers twenty folders and quits, then a
 * second one over the same home folder answers the measured requests. The first listing has to be
 * the first thing asked of that second application, or it would no longer be a first one. The
 * version is timed last, in the one folder that has all its chapter files on disk.
 */
import { execFileSync } from "node:child_process";
import { closeSync, copyFileSync, mkdirSync, mkdtempSync, openSync, readSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startApplicationInMemory } from "../tests/support/application-in-memory";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-projects-bench-"));
const textThreadProgram = join(import.meta.dirname, "text-thread.mjs");
const first = await startApplicationInMemory(home, { textThreadProgram });
const folderOf = (name: string) => join(home, "Documents", "Tessary", name);

const novel = folderOf("长篇");
makeSampleProject({ folder: novel, chapters: 3_000, charactersPerChapter: 1_700 });
const documents: string[] = [];
for (let number = 1; number <= 20; number++) {
  const name = `长夜 ${number}`;
  const folder = folderOf(name);
  mkdirSync(folder, { recursive: true });
  // Only the project file is copied, so each of the twenty folders describes 3,000 chapters
  // without holding their texts.
  copyFileSync(join(novel, "project.yaml"), join(folder, "project.yaml"));
  const { projectId } = await first.ask("project:ensure-registration", {
    name,
    type: "novel",
    localFingerprint: folder,
  });
  await first.ask("project:save-meta", folder, { name, projectId });
  documents.push(join(folder, "project.yaml"));
}
first.quit();

/**
 * Started anew, so that nothing the first application held in memory can shorten the first
 * listing.
 */
const { ask, quit } = await startApplicationInMemory(home, { textThreadProgram });
const readHeads = () => {
  for (const file of documents) {
    const descriptor = openSync(file, "r");
    readSync(descriptor, Buffer.alloc(64 * 1024));
    closeSync(descriptor);
  }
};
const list = () => ask("project:list-registered");
await measure("first list of 20 projects of 3,000 chapters", list, { rounds: 1, limitMs: 300, baseline: readHeads });
await measure("the list of the same projects again", list, { limitMs: 20, baseline: readHeads });

// Both ways of making a version below need a repository in this folder.
await ask("git:init", novel);
/** What an author could make versions with instead. */
const commitOutside = () => {
  // New random text each round: without a change, `git commit` would fail and `execFileSync` would
  // throw.
  writeFileSync(join(novel, "chapters", "new.md"), String(Math.random()));
  // The identity goes along with the command, so the commit does not depend on the git settings of
  // the machine.
  const author = ["-c", "user.name=author", "-c", "user.email=author@example.org"];
  execFileSync("git", ["-C", novel, "add", "-A"]);
  execFileSync("git", ["-C", novel, ...author, "commit", "-qm", "一章"]);
};
await measure(
  "version of 3,000 chapters of which one changed",
  async () => {
    writeFileSync(join(novel, "chapters", "new.md"), String(Math.random()));
    await ask("git:create-node", novel, "一章");
  },
  { limitMs: 300, rounds: 3, baseline: commitOutside },
);

quit();
rmSync(home, { recursive: true });

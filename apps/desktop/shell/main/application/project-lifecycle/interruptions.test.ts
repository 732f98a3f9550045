/*
 * Ends a child program at successive moments of a restore, a branch switch, a duplication and a
 * rename, and checks what the next start of the application makes of each leftover. One sample
 * home is built once; every run works on its own copy of it, so no run sees what another left
 * behind. Each test gathers the states it finds in a set and compares the whole set, which shows
 * that both the old and the new state occurred and that nothing in between did.
 */
import { execFileSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startApplicationInMemory } from "../../../../../../tests/support/application-in-memory";
import { buildInterruptible, type InterruptibleProgram } from "../../../../../../tests/support/interrupted-process";

// Dozens of processes, on a machine that may have other work.
vi.setConfig({ testTimeout: 600_000, hookTimeout: 600_000 });

const folder = realpathSync(mkdtempSync(join(tmpdir(), "interruptions-")));
const original = join(folder, "original");
const projectIn = (home: string, name = "雨夜") => join(home, "Documents", "Tessary", name);
let program: InterruptibleProgram;
let firstVersion: string;

beforeAll(async () => {
  program = await buildInterruptible(
    new URL("../../../../../../tests/support/interrupted-operations/project-operations.ts", import.meta.url),
  );
  const { ask, quit } = await startApplicationInMemory(original);
  const project = await ask("project:create-directory", undefined, "雨夜");
  const { projectId } = await ask("project:ensure-registration", {
    name: "雨夜",
    type: "novel",
    localFingerprint: project,
  });
  const write = (path: string, text: string) => ask("project:write-file", join(project, path), text);
  // The first version will hold 一 and 二 with "旧", and no 三.
  await write("一.md", "旧");
  await write("二.md", "旧");
  await ask("project:save-meta", project, { name: "雨夜", projectId });
  // The first entry of the log is taken as the version to go back to. The default only matters for
  // an empty log.
  [{ oid: firstVersion } = { oid: "" }] = await ask("git:log", project);
  await write("一.md", "新");
  // The second version differs in every file: 一 is rewritten, 二 is gone and 三 is new. A half-done
  // restore or switch therefore shows in the texts.
  rmSync(join(project, "二.md"));
  await write("三.md", "新");
  await ask("git:create-node", project, "二稿");
  await ask("git:create-branch", project, "旧稿", firstVersion);
  // This text is in no version, so a restore that overwrote it without keeping it would lose it
  // for good.
  await write("一.md", "没存过");
  // The runs copy this home from disk, database included, so the application is closed before the
  // first copy is made.
  quit();
});
afterAll(() => {
  program.remove();
  rmSync(folder, { recursive: true });
});

/** The author's home after each possible moment at which the operation can end. */
async function endAtEachChange(operation: string, prepare?: (project: string) => void): Promise<string[]> {
  // The callback prepares one run and returns the arguments for the program. The list that comes
  // back holds those arguments, with the home first.
  const runs = await program.endAtEachChange((run) => {
    const home = join(folder, operation, String(run));
    cpSync(original, home, { recursive: true });
    const database = openSqlite(join(home, ".brimel", "data", "projects.db"));
    // The copied registry still names the folder under the original home. There is one project in
    // it, so the update needs no condition.
    database
      .prepare("UPDATE projects SET local_fingerprint = ?, project_path = ?")
      .run(projectIn(home), projectIn(home));
    database.close();
    prepare?.(projectIn(home));
    return [home, operation, firstVersion];
  });
  return runs.map(([home = ""]) => home);
}

/**
 * A missing file counts as an empty text, so the state before a restore reads "没存过,,新" once
 * joined.
 */
const textsOf = (project: string) =>
  ["一.md", "二.md", "三.md"].map((name) =>
    existsSync(join(project, name)) ? readFileSync(join(project, name), "utf8") : "",
  );

async function afterNextStart<Result>(
  home: string,
  look: (ask: Awaited<ReturnType<typeof startApplicationInMemory>>["ask"]) => Promise<Result>,
): Promise<Result> {
  const { ask, quit } = await startApplicationInMemory(home);
  try {
    return await look(ask);
  } finally {
    // The application quits even when an expectation inside the look fails, so it does not stay
    // open into the next run.
    quit();
  }
}

it("restores a version whole or not at all, and keeps what it replaced", async () => {
  const outcomes = new Set<string>();
  for (const home of await endAtEachChange("restore")) {
    const project = projectIn(home);
    await afterNextStart(home, async (ask) => {
      // The texts are read after the document has been loaded, so whatever the start or the load
      // still completes or takes back counts towards the outcome.
      await ask("project:load-document", project);
      const texts = textsOf(project);
      outcomes.add(texts.join());
      // "旧" in the first file means that the restore took effect. Only then was the unsaved text
      // replaced, and only then must the history have it.
      if (texts[0] === "旧") {
        const kept = join(project, ".brimel", "history", "一.md");
        expect(readdirSync(kept).map((name) => readFileSync(join(kept, name), "utf8"))).toContain("没存过");
      }
      // Saving one more version shows that the repository can still be used, and it commits what
      // is in the folder. That is why the status below has to be empty for both outcomes.
      await ask("git:create-node", project, "以后");
    });
    expect(execFileSync("git", ["fsck", "--strict"], { cwd: project, encoding: "utf8" })).not.toMatch(/error|missing/);
    expect(execFileSync("git", ["status", "--short"], { cwd: project, encoding: "utf8" })).toBe("");
  }
  // A set keeps the order of insertion, so the untouched state has to come first, from the
  // earliest ending, and the restored one after it.
  expect([...outcomes]).toEqual(["没存过,,新", "旧,旧,"]);
});

it("has all files of one branch, whenever the process ends", async () => {
  const outcomes = new Set<string>();
  // Puts back the text of the second version, so the switch starts from a folder without unsaved
  // changes.
  const save = (project: string) => writeFileSync(join(project, "一.md"), "新");
  for (const home of await endAtEachChange("switch", save)) {
    const project = projectIn(home);
    const branch = await afterNextStart(home, async (ask) => {
      await ask("project:load-document", project);
      return ask("git:current-branch", project);
    });
    // The list of texts turns into a string joined by commas, so a mix of both branches, such as
    // "main 旧,,新", would be a third outcome.
    outcomes.add(`${branch} ${textsOf(project)}`);
    expect(execFileSync("git", ["status", "--short"], { cwd: project, encoding: "utf8" })).toBe("");
  }
  expect([...outcomes]).toEqual(["main 新,,新", "旧稿 旧,旧,"]);
});

it("duplicates a project whole or not at all", async () => {
  const outcomes = new Set<string>();
  for (const home of await endAtEachChange("duplicate")) {
    const projects = await afterNextStart(home, (ask) => ask("project:list-registered"));
    // The name "." yields the folder that holds the projects. Comparing all its entries with the
    // registry also catches a partial copy that was left behind, or a registration without a
    // folder.
    expect(readdirSync(projectIn(home, ".")).sort()).toEqual(projects.map(({ name }) => name).sort());
    if (projects.length === 2) expect(readFileSync(join(projectIn(home, "断桥"), "一.md"), "utf8")).toBe("没存过");
    outcomes.add(
      projects
        .map(({ projectId, name }) => `${projectId} ${name}`)
        .sort()
        .join(),
    );
  }
  expect([...outcomes]).toEqual(["00001 雨夜", "00001 雨夜,00002 断桥"]);
});

it("renames a project everywhere or nowhere", async () => {
  const outcomes = new Set<string>();
  for (const home of await endAtEachChange("rename")) {
    await afterNextStart(home, async (ask) => {
      const [listed] = await ask("project:list-registered");
      const document = await ask("project:load-document", projectIn(home));
      // The name is read once from the registry and once from the document, so an ending between
      // the two writes would show as a mixed pair.
      outcomes.add(`${listed?.name} ${document?.meta.name}`);
    });
  }
  expect([...outcomes]).toEqual(["雨夜 雨夜", "长明 长明"]);
});

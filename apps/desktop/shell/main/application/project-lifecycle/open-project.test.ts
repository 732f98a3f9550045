/*
 * Runs the application in memory on a temporary home and checks what opening, switching and
 * closing a project does to the search index, the local history and the background tasks. Files
 * are partly written past the application, as another program would do it, and the index is read
 * straight from the database. Since indexing starts with a delay and the watchers report later,
 * the index checks are repeated until they hold.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getBgTaskRegistry, openSqlite } from "@tessary/desktop-agent";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { makeSampleProject } from "../../../../../../tests/support/sample-project";

let home: string;
let folder: string;
let application: ApplicationInMemory;
/**
 * Looks up the application at each call, because every test gets a new one.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "open-project-")));
  folder = join(home, "Documents", "Tessary", "长夜");
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

/** The ids of the entries that a search for the words finds. */
function found(words: string): unknown[] {
  const database = openSqlite(join(home, ".brimel", "data", "projects.db"), { readonly: true });
  try {
    // The quotation marks make the words one phrase, so an entry has to contain them together and
    // in order.
    return database
      .prepare("SELECT entry_id FROM entry_fts WHERE entry_fts MATCH ? ORDER BY entry_id")
      .pluck()
      .all(`"${words}"`);
  } finally {
    database.close();
  }
}
/**
 * Indexing starts two seconds after a project is opened, so the limit has to be well above that.
 */
const eventually = (check: () => void) => vi.waitFor(check, { timeout: 10_000, interval: 100 });

it("makes an open project searchable, and keeps up with its files until it is closed", async () => {
  const { asset_cards: cards = [] } = makeSampleProject({ folder, chapters: 2 });
  const { projectId } = await ask("project:ensure-registration", {
    name: "长夜",
    type: "novel",
    localFingerprint: folder,
  });
  await ask("project:sync-meta", folder, { projectId });
  // Written before the project is watched, so it can only be found through the catching up that
  // follows the opening.
  writeFileSync(join(folder, "settings", "灯塔.md"), "守塔人三十年不曾下山。");

  await ask("project:watch", folder);
  await eventually(() => {
    expect(application.platform.page.heard).toContainEqual({
      channel: "tool:event",
      payload: {
        type: "tessary:indexed",
        kind: "asset_cards",
        projectPath: folder,
        count: cards.length,
        status: "success",
      },
    });
    expect(found("三十年不曾下山")).toEqual([`${projectId}:灯塔`]);
  });

  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  // These two go directly to the disk while the project is open, so the index learns of them
  // through its watchers alone.
  write("chapters/新章.md", "他把断剑埋在雪里。");
  write("settings/灯塔.md", "塔上的灯已经灭了。");
  await ask("project:save-meta", folder, { name: "长夜" });
  await eventually(() => {
    expect(found("断剑埋在雪里")).toEqual([`${projectId}:新章#c0`]);
    // The changed file keeps its entry id: the old words must find nothing and the new words the
    // same entry.
    expect([found("三十年不曾下山"), found("灯已经灭了")]).toEqual([[], [`${projectId}:灯塔`]]);
  });

  expect(await ask("project:delete", folder)).toEqual({ ok: true });
  expect(existsSync(folder)).toBe(false);
  // Gives any watcher that was still running the time to react. The entry must survive, since the
  // folder going away is not the same as its texts being deleted one by one.
  await new Promise((resolve) => setTimeout(resolve, 800));
  expect(found("灯已经灭了")).toHaveLength(1);
});

it("leaves a deleted text in the history also when another program has taken the plan away", async () => {
  const project = await ask("project:create-directory", undefined, "长夜");
  await ask("project:ensure-document", project, { name: "长夜" });
  const chapter = join(project, "chapters", "001.md");
  await ask("project:write-file", chapter, "雨停了。");
  await ask("project:watch", project);
  // Without the plan the folder no longer looks like a project. Watching it has made its root
  // known beforehand, so the history still ends up inside it.
  rmSync(join(project, "project.yaml"));
  await ask("project:write-file", chapter, "雨停了。灯灭了。");
  expect(await ask("project:delete-entry", chapter)).toBe(true);
  const history = join(project, ".brimel", "history", "chapters", "001.md");
  // The history keeps a folder for each file, named after it, with the kept texts as files inside.
  const texts = readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"));
  expect(texts).toContain("雨停了。灯灭了。");
});

it("stops the background work of every project that was open, once the last one is closed", async () => {
  const [first = "", second = ""] = await Promise.all(
    ["雨夜", "断桥"].map((name) => ask("project:create-directory", undefined, name)),
  );
  let stopped: AbortSignal | undefined;
  getBgTaskRegistry().dispatchBg({
    parentSessionId: "s1",
    projectPath: first,
    role: "researcher",
    prompt: "查一查",
    notify: "silent",
    start({ signal }) {
      stopped = signal;
      // The outcome never settles, so the task stays at work until its signal is aborted.
      return { childSessionId: "s2", outcome: new Promise(() => undefined) };
    },
  });

  await ask("project:watch", first);
  await ask("project:watch", second);
  // Opening the second project leaves the task of the first one running; it is the unwatching that
  // ends the tasks of both.
  expect(stopped?.aborted).toBe(false);
  await ask("project:unwatch");
  expect(stopped?.aborted).toBe(true);
  // The registry outlives this application, so the unfinished task is taken out by hand.
  getBgTaskRegistry().forgetProject(first);
});

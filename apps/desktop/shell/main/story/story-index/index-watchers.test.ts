/*
 * Checks which index calls follow from which file changes, with the folder watch replaced by a
 * list of listeners that `change` reports to. The index is a stub that records the name and the
 * text arguments of each call in `calls`. Timers are faked, so `settled` can pass the debounce
 * delay at once, let the queued work run and hand over what was recorded. Each test starts with
 * all three watchers on a temporary folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { watchDir } from "../../workspace/folder-watching/watch-dir";
import type { ProjectRecord } from "../../workspace/project-registry/project-repository";
import { createIndexWatchers, type IndexWatchers } from "./index-watchers";

vi.mock("../../workspace/folder-watching/watch-dir");

let home: string;
let watchers: IndexWatchers;
let calls: unknown[][];
let whileReading: () => void;
/** Reports a change to everyone who watches. */
let change: (path?: string) => void;

beforeEach(() => {
  // `setImmediate` stays real on purpose: the chapter watcher awaits a turn before each chapter,
  // and `settled` waits in the same way. Faking it too would leave both hanging.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  home = mkdtempSync(join(tmpdir(), "index-watchers-"));
  calls = [];
  whileReading = () => undefined;
  const listeners = new Set<(path?: string) => void>();
  change = (path) => {
    for (const listener of listeners) listener(path);
  };
  // Each watcher adds a listener of its own, so one `change` reaches all three and each decides
  // whether the path concerns it. Closing a watch removes its listener.
  vi.mocked(watchDir).mockImplementation((_folder, callback) => {
    const listener = (path?: string) => callback("change", path);
    listeners.add(listener);
    const watch = { on: () => watch, close: async () => void listeners.delete(listener) };
    return watch as unknown as ReturnType<typeof watchDir>;
  });
  const called =
    (name: string) =>
    async (...args: unknown[]) => {
      // Drops what is not text, such as the options object of `reindexChapter`, so that
      // expectations hold just names, ids and folders.
      calls.push([name, ...args.filter((arg) => typeof arg === "string")]);
    };
  watchers = createIndexWatchers({
    storyIndex: {
      reindexAssetCards: called("cards"),
      reindexAllSettingMd: called("settings"),
      // The hook runs before the call is recorded, so a test can schedule something that competes
      // with the next chapter.
      reindexChapter: (...args: unknown[]) => {
        whileReading();
        return called("chapter")(...args);
      },
      rebuildChapterChunks: called("all chapters"),
      takeProjectSnapshot: () => undefined,
    } as never,
    projectRepository: { getProject: (path) => ({ projectId: "00001", path }) as ProjectRecord },
    resolveEmbeddingModel: () => undefined,
    allowedPaths: {
      assertSafePath(folder) {
        if (folder === "/") throw new Error("Path outside allowed scope");
      },
    },
    log: createRecordedLog().log,
  });
  startAll(home);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(home, { recursive: true });
});

function startAll(folder: string) {
  watchers.startAssetCardsWatcher(folder);
  watchers.startSettingMdWatcher(folder);
  watchers.startChapterChunkWatcher(folder);
}
/**
 * Half a second outlasts the debounce delay. The ten real turns then let work that waits for a
 * turn per chapter finish. `splice` empties `calls`, so a second use in the same test sees new
 * calls alone.
 */
const settled = async () => {
  await vi.advanceTimersByTimeAsync(500);
  for (let turn = 0; turn < 10; turn++) await nextTurn();
  return calls.splice(0);
};

// The first four paths each belong to one watcher, including an upper-case ending and a backslash
// as separator. The others must cause no call: a nested chapter, a file with no name before ".md",
// other endings and other folders.
it.each([
  ["project.yaml", [["cards"]]],
  ["settings/人物/林风.MD", [["settings"]]],
  ["settings\\门规.md", [["settings"]]],
  ["chapters/ch-1.md", [["chapter", "ch-1"]]],
  ...["chapters/sub/a.md", "chapters/.md", "chapters/a.txt", "settings/a.txt", "notes/a.md", "notes/project.yaml"].map(
    (path): [string, string[][]] => [path, []],
  ),
])("answers a change of %s", async (path, expected) => {
  change(path);
  const made = await settled();
  // The folder and the project id are the same in every case, so they are taken out before
  // comparing.
  expect(made.map((call) => call.filter((part) => part !== home && part !== "00001"))).toEqual(expected);
});

it("waits for the end of a burst, then reads the changed chapters in order", async () => {
  // The changes come at 0, 200, 400 and 600 ms, and the loop ends at 800. By then project.yaml has
  // been quiet for 600 ms and its watcher has acted, while the last chapter change is 200 ms old
  // and its watcher still waits.
  for (const path of ["chapters/b.md", "project.yaml", "chapters/a.md", "chapters/b.md"]) {
    change(path);
    await vi.advanceTimersByTimeAsync(200);
  }
  expect(calls).toEqual([["cards", home]]);
  // The first call is the "cards" one seen above. Chapter b changed twice but is read once, and a
  // comes first because the ids are sorted.
  expect((await settled()).slice(1)).toEqual([
    ["chapter", "00001", home, "a"],
    ["chapter", "00001", home, "b"],
  ]);
});

it("answers the author between two chapters of a book that another program has changed as a whole", async () => {
  // Stands for a click that arrives while a chapter is read. It must be answered before the next
  // chapter starts, which fails if the loop does not yield between chapters.
  whileReading = () => setImmediate(() => calls.push(["answer"]));
  for (const path of ["chapters/a.md", "chapters/b.md"]) change(path);
  expect((await settled()).map(([name]) => name)).toEqual(["chapter", "answer", "chapter", "answer"]);
});

it("reads everything when it cannot be told what changed", async () => {
  // The unnamed change outweighs the named one: chapter a gets no call of its own, as all chapters
  // are read.
  change("chapters/a.md");
  change();
  expect(await settled()).toEqual([
    ["cards", home],
    ["settings", home],
    ["all chapters", "00001", home],
  ]);
});

it("drops what was pending when another folder is watched, or none", async () => {
  // The refused folder throws before any watcher is restarted, so the watches on `home` go on and
  // the two changes below do become pending. Starting on the other folder then discards them.
  expect(() => startAll("/")).toThrow("Path outside allowed scope");
  change("chapters/a.md");
  change("project.yaml");
  startAll(join(home, "other"));
  expect(await settled()).toEqual([]);

  change("settings/a.md");
  watchers.stopSettingMdWatcher();
  // Stopping a second time must do no harm.
  watchers.stopSettingMdWatcher();
  expect(await settled()).toEqual([]);
});

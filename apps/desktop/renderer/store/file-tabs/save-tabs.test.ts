/*
 * Drives a store with a real temporary folder behind it through random orders of typing, saving,
 * foreign writes, reconciling, autosaves and tab switches on two open files. Each text keeps its
 * own list of the words typed and the words others wrote, and the tab and the disk are held
 * against these lists. A subscription watches for a save status that turns to saved while the disk
 * still lacks words the tab has. At the end of a run both texts are settled, and tab and file must
 * then agree.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import fc from "fast-check";
import { expect, it } from "vitest";
import { startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { createLatestFlush } from "../use-latest-flush";
import { reconcileTab } from "./reconcile-tab";

it("loses nobody's words and calls nothing saved too early, whenever author, saves and other programs meet", async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "save-tabs-")));
  const { store, application } = await startStoreInMemory(home);
  const state = store.getState;
  const project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(project, { recursive: true });
  await state().openProject({ path: project, name: "长夜", type: "novel" });

  // Numbers files and words alike and goes on across runs, so no path or word comes twice. The
  // full stop after the number keeps 灯1。 from being found inside 灯12。.
  let lastNumber = 0;
  function openText() {
    const path = `${project}/${++lastNumber}.md`;
    writeFileSync(path, "");
    state().openFile(path, "", "");
    const tab = () => state().openFiles.find((open) => open.path === path);
    const onDisk = () => readFileSync(path, "utf8");
    const own: string[] = [];
    let others: string[] = [];
    let typed: string | undefined;
    // Until this callback runs, the typed text is ahead of the tab; clearing it makes the tab the
    // place to look again.
    const editor = createLatestFlush<string>((text) => {
      typed = undefined;
      state().updateFileContent(path, text);
    }, 3);
    return {
      tab,
      onDisk,
      // The author's words may still be held by the editor or stand only in the tab, but those of
      // others must be on the disk.
      missing: () => [
        ...own.filter((words) => !(typed ?? tab()?.content)?.includes(words)),
        ...others.filter((words) => !onDisk().includes(words)),
      ],
      // Words the editor still holds back are not in the tab yet and do not count as saved too
      // early.
      isSaved: () => own.every((words) => !tab()?.content.includes(words) || onDisk().includes(words)),
      type() {
        const words = `灯${++lastNumber}。`;
        own.push(words);
        typed = (typed ?? tab()?.content) + words;
        editor.hold(typed);
      },
      save() {
        // With a conflict in the tab, saveFile would count as the author's decision and write over
        // the others' text.
        if (!tab()?.externalState) void state().saveFile(path);
      },
      othersWrite() {
        const words = `别人${++lastNumber}。`;
        others.push(words);
        writeFileSync(path, onDisk() + words);
      },
      // Not awaited, so the reading of the file overlaps with the steps that follow.
      hearOfChange: () => void reconcileTab(store, path),
      /** For their own text, whatever others have written by then. */
      async decide() {
        await reconcileTab(store, path);
        if (!tab()?.externalState) return;
        // Only what the tab showed as the others' text is given up by this save; their other words
        // must still be on the disk.
        others = others.filter((words) => !tab()?.othersText?.includes(words));
        await state().saveFile(path);
      },
    };
  }

  const steps = ["type", "type", "type", "save", "othersWrite", "hearOfChange", "decide"] as const;
  // Of 11 parts, 6 go to an action on one of the two texts, 3 to an autosave or a tab switch and 2
  // to a pause of 0 to 8 ms.
  const step = fc.oneof(
    { weight: 6, arbitrary: fc.record({ at: fc.nat(1), does: fc.constantFrom(...steps) }) },
    { weight: 3, arbitrary: fc.constantFrom("autosave" as const, "turn" as const) },
    { weight: 2, arbitrary: fc.nat(8) },
  );
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 40 }), async (steps) => {
      const texts = [openText(), openText()];
      const tooEarly: string[] = [];
      const stop = store.subscribe(({ saveStatus }, former) => {
        if (saveStatus !== "saved" || former.saveStatus === "saved") return;
        for (const text of texts) if (!text.isSaved()) tooEarly.push(text.onDisk());
      });
      for (const next of steps) {
        if (typeof next === "number") await delay(next);
        else if (next === "autosave") void state().flushDirty(true);
        else if (next === "turn") state().cycleActiveFile(1);
        else await texts[next.at]?.[next.does]();
      }
      for (const text of texts) {
        await text.decide();
        expect(text.missing()).toEqual([]);
        await state().flushDirty();
        expect(text.onDisk()).toBe(text.tab()?.content);
      }
      expect(tooEarly).toEqual([]);
      stop();
      state().closeAllFiles();
    }),
    { numRuns: Number(process.env.RUNS ?? 30) },
  );
  application.quit();
  rmSync(home, { recursive: true });
}, 600_000);

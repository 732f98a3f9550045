/*
 * Times two parts of opening a book of 3,000 chapters against a store held in memory: deriving the
 * chapter list from disk, and loading planning fields that the store already has.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  chaptersFromProjectDocument,
  deriveChaptersFromDisk,
} from "../apps/desktop/renderer/store/chapter-files/derive-chapters";
import { makeSampleProject } from "../tests/support/sample-project";
import { startStoreInMemory } from "../tests/support/store-in-memory";
import { measure } from "./measure";

/**
 * The temporary folder can lie behind a symbolic link, as on macOS. Resolving it first gives all
 * paths below their real form.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), "tessary-open-book-bench-")));
const folder = join(home, "Documents", "Tessary", "长夜");
const document = makeSampleProject({ folder, chapters: 3_000, charactersPerChapter: 1_700 });
const { store, desktop, application } = await startStoreInMemory(home);

const stored = { chapters: chaptersFromProjectDocument(document), episodeChapters: document.novel?.episode_chapters };
const derive = () => deriveChaptersFromDisk(desktop, folder, stored, document.episode_outlines);
// One round only, because a second would no longer be the first derivation. The next measurement
// covers the repeats.
await measure("chapter list of a book of 3,000 files", derive, { limitMs: 500, rounds: 1 });
await measure("the same list after a change", derive, { limitMs: 200 });

store.getState().loadCreativeFields(document, performance.now());
/**
 * One clone for each of the five default rounds, equal in content but a new object each time, so
 * comparing by identity cannot recognise it. They are made beforehand to keep the cloning out of
 * the time.
 */
const fresh = Array.from({ length: 5 }, () => structuredClone(document));
await measure(
  "planning fields of the same book, arrived again",
  () => store.getState().loadCreativeFields(fresh.pop() ?? document, performance.now()),
  { limitMs: 50, baseline: () => structuredClone(document) },
);

application.quit();
rmSync(home, { recursive: true });

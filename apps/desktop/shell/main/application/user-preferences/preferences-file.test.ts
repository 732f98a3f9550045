/*
 * Checks the preferences file against real files in a temporary home: what is written comes back,
 * odd values are corrected on reading, and a file that cannot be read is not replaced. `prepare`
 * gives each test its functions, the path of the file and the recorded log. Several tests write or
 * read that path directly, to see what a round trip alone would hide.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DEFAULT_USER_PREFERENCES, type UserPreferences } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createPreferencesFile } from "./preferences-file";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "preferences-"));
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * The folder is made ahead because some tests put their own file there before anything is saved.
 * The path must be the one the code under test works out from `home`; otherwise those tests would
 * read mere defaults.
 */
function prepare() {
  const { log, entries } = createRecordedLog();
  const folder = join(home, ".brimel", "user");
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "preferences.yaml");
  return { ...createPreferencesFile(home, log), path, warnings: entries };
}

it("reads back a whole set, and the defaults without a file", () => {
  const { readUserPreferences, writeUserPreferences } = prepare();
  expect(readUserPreferences()).toEqual(DEFAULT_USER_PREFERENCES);
  // Several values are easy to garble in a file of plain lines: the font name "007" looks like a
  // number, and the update address holds `?`, `=` and `#`. The redline percentage is nested here
  // but has a line of its own in the file.
  const preferences: UserPreferences = {
    ...DEFAULT_USER_PREFERENCES,
    theme: "dark",
    locale: "zh-CN",
    autoCheckUpdates: false,
    updateManifestUrl: "https://updates.example/feed?a=1#b",
    readingFontFamily: "007",
    readingFontWeight: -5,
    readingFontScale: 1.2,
    paragraphIndent: false,
    showWordCount: false,
    autoSaveEnabled: false,
    autoSaveInterval: 900,
    spellCheck: true,
    wordCountGoal: 3000,
    editorLineHeight: 2,
    contextCompaction: { redlinePercent: 80 },
    wallpaperUrl: "brimel-file:///home/%E5%A4%9C.png",
    wallpaperOpacity: 0.4,
    wallpaperFrostBlur: 12,
    interfaceScale: 1.15,
    usageRetentionDays: 30,
    budgetSoftCny: 100,
    budgetHardCny: 200.5,
  };
  writeUserPreferences(preferences);
  expect(readUserPreferences()).toEqual(preferences);
});

// Each row gives the file's text and what then differs from the defaults. Numbers out of range
// move to the nearest limit, as 30 becomes 50 for the redline, and 12.6 is rounded to 13. The
// older `wallpaperFrost` counts only without a numeric blur, so one row gives 13 and the next 20.
// An empty object means that every line was passed over.
it.each([
  ["contextCompaction.redlinePercent: 30", { contextCompaction: { redlinePercent: 50 } }],
  ["contextCompaction.redlinePercent: much", { contextCompaction: { redlinePercent: 95 } }],
  ["wallpaperOpacity: 0", { wallpaperOpacity: 0.1 }],
  ["wallpaperFrostBlur: 12.6\nwallpaperFrost: true", { wallpaperFrostBlur: 13 }],
  ["wallpaperFrost: true", { wallpaperFrostBlur: 20 }],
  ["interfaceScale: 2\nusageRetentionDays: 1", { interfaceScale: 1.3, usageRetentionDays: 7 }],
  ["budgetSoftCny: 500\nbudgetHardCny: 300", { budgetSoftCny: 300, budgetHardCny: 300 }],
  ["budgetSoftCny: 0\nspellCheck: 1\nautoSaveInterval: soon", {}],
])("reads %j as %j", (lines, changed) => {
  const { readUserPreferences, path, warnings } = prepare();
  writeFileSync(path, lines);
  expect(readUserPreferences()).toEqual({ ...DEFAULT_USER_PREFERENCES, ...changed });
  // Only the row with the hard cap expects a warning: its soft cap of 500 is lowered to 300. The
  // other corrections are made silently.
  expect(warnings).toHaveLength("budgetHardCny" in changed ? 1 : 0);
});

it("keeps a file that cannot be read now", () => {
  const { readUserPreferences, readUserPreferencesToChange, writeUserPreferences, path } = prepare();
  // A folder in its place fails to be read as a file does that another program has locked.
  mkdirSync(path);
  // The folder exists, so reading is attempted and fails, and this reader falls back to the
  // defaults.
  expect(readUserPreferences()).toEqual(DEFAULT_USER_PREFERENCES);
  // Writing reads the file first, so it is refused with the same message as reading for a change.
  for (const refused of [readUserPreferencesToChange, () => writeUserPreferences({ theme: "dark" })]) {
    expect(refused).toThrow("现在读不出来");
  }
  // Listing would throw if a file had taken the folder's place.
  expect(readdirSync(path)).toEqual([]);
});

it("takes only what is of the right kind", () => {
  const { writeUserPreferences, readUserPreferences, path } = prepare();
  const sent = { theme: "dark", interfaceScale: 2, readingFontFamily: "", spellCheck: "yes", budgetSoftCny: null };
  writeUserPreferences(sent as unknown as UserPreferences);
  expect(readUserPreferences()).toEqual({ ...DEFAULT_USER_PREFERENCES, theme: "dark", interfaceScale: 1.3 });
  // The text itself is checked, because reading replaces a wrong value with its default and would
  // hide a bad line.
  expect(readFileSync(path, "utf8")).not.toMatch(/yes|null|undefined|readingFontFamily/);
});

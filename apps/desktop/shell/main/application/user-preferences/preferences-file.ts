import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  clampBudgetCny,
  clampInterfaceScale,
  clampRedlinePercent,
  clampUsageRetentionDays,
  clampWallpaperFrostBlur,
  clampWallpaperOpacity,
  DEFAULT_USER_PREFERENCES,
  flatText,
  normalizeBudgetCaps,
  type UserPreferences,
} from "@tessary/shared-contracts";
import { type FlatLines, givenText, type NewFlatLines, readFlatFile, writeFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";

/** Earlier versions could only switch the frost of the wallpaper on, which meant this blur. */
const OLDER_FROST_BLUR = 20;

const defaults = DEFAULT_USER_PREFERENCES;

export type PreferencesFile = ReturnType<typeof createPreferencesFile>;

/** What the author set for every project on this computer. Always read anew, so that an edited file counts at once. */
export function createPreferencesFile(home: string, log: Logger) {
  const path = preferencesPath(home);
  const storedPreferences = () =>
    existsSync(path) ? preferencesIn(readFlatFile(path), log) : structuredClone(defaults);

  /** For whoever saves them again, and would put the defaults in the place of what could not be read. */
  const readUserPreferencesToChange = (): UserPreferences => {
    try {
      return storedPreferences();
    } catch (error) {
      throw new Error(`设置文件 ${path} 现在读不出来，设置没有改动，请稍后再试`, { cause: error });
    }
  };

  return {
    readUserPreferencesToChange,

    /** Never fails: what the file does not say, or says wrongly, is the default. */
    readUserPreferences(): UserPreferences {
      try {
        return storedPreferences();
      } catch {
        return structuredClone(defaults);
      }
    },

    /** Replaces the whole file: a preference that is not given is forgotten. */
    writeUserPreferences(preferences: Partial<UserPreferences>): void {
      readUserPreferencesToChange();
      writeFlatFile(path, linesOf(preferences));
    },
  };
}

/** For the window that comes up before the rest of the application. */
export function readInterfaceScale(home: string): number {
  try {
    return clampInterfaceScale(readFlatFile(preferencesPath(home)).get("interfaceScale"));
  } catch {
    return defaults.interfaceScale; // The author has set nothing yet.
  }
}

const preferencesPath = (home: string) => join(home, ".brimel", "user", "preferences.yaml");

function preferencesIn(lines: FlatLines, log: Logger): UserPreferences {
  const plain = <Key extends PlainPreference>(key: Key) => ofSameKind(lines.get(key), defaults[key]) ?? defaults[key];
  const blur = lines.get("wallpaperFrostBlur");
  const olderBlur = lines.get("wallpaperFrost") === true ? OLDER_FROST_BLUR : undefined;
  const [softCny, hardCny] = [lines.get("budgetSoftCny"), lines.get("budgetHardCny")];
  const caps = normalizeBudgetCaps(softCny, hardCny);
  if (caps.softClampedToHard) {
    const problem = "preferences: budgetSoftCny > budgetHardCny — soft line clamped to hard on read";
    log.warn({ budgetSoftCny: softCny, budgetHardCny: hardCny }, problem);
  }
  return {
    theme: plain("theme"),
    locale: plain("locale"),
    autoCheckUpdates: plain("autoCheckUpdates"),
    updateManifestUrl: givenText(lines, "updateManifestUrl"),
    readingFontFamily: givenText(lines, "readingFontFamily"),
    readingFontWeight: plain("readingFontWeight"),
    readingFontScale: plain("readingFontScale"),
    paragraphIndent: plain("paragraphIndent"),
    showWordCount: plain("showWordCount"),
    autoSaveEnabled: plain("autoSaveEnabled"),
    autoSaveInterval: plain("autoSaveInterval"),
    spellCheck: plain("spellCheck"),
    wordCountGoal: plain("wordCountGoal"),
    editorLineHeight: plain("editorLineHeight"),
    contextCompaction: { redlinePercent: clampRedlinePercent(lines.get("contextCompaction.redlinePercent")) },
    wallpaperUrl: givenText(lines, "wallpaperUrl"),
    wallpaperOpacity: clampWallpaperOpacity(lines.get("wallpaperOpacity")),
    wallpaperFrostBlur: clampWallpaperFrostBlur(typeof blur === "number" ? blur : olderBlur),
    interfaceScale: clampInterfaceScale(lines.get("interfaceScale")),
    usageRetentionDays: clampUsageRetentionDays(lines.get("usageRetentionDays")),
    budgetSoftCny: caps.softCny,
    budgetHardCny: caps.hardCny,
  };
}

/** Pages send their preferences unchecked: a value of the wrong kind counts as not given. */
function linesOf(preferences: Partial<UserPreferences>): NewFlatLines {
  const plain = <Key extends PlainPreference>(key: Key) => ofSameKind(preferences[key], defaults[key]);
  const text = (value: string | undefined) => ofSameKind(value, "") || undefined;
  const clamped = (key: PlainPreference, clamp: (value: unknown) => number) =>
    plain(key) === undefined ? undefined : clamp(preferences[key]);
  const lines = {
    theme: plain("theme") ?? defaults.theme,
    locale: plain("locale") ?? defaults.locale,
    autoCheckUpdates: plain("autoCheckUpdates") ?? true,
    updateManifestUrl: text(preferences.updateManifestUrl),
    readingFontFamily: text(preferences.readingFontFamily),
    readingFontWeight: plain("readingFontWeight"),
    readingFontScale: plain("readingFontScale"),
    paragraphIndent: plain("paragraphIndent"),
    showWordCount: plain("showWordCount"),
    autoSaveEnabled: plain("autoSaveEnabled"),
    autoSaveInterval: plain("autoSaveInterval"),
    spellCheck: plain("spellCheck"),
    wordCountGoal: plain("wordCountGoal"),
    editorLineHeight: plain("editorLineHeight"),
    "contextCompaction.redlinePercent": ofSameKind(preferences.contextCompaction?.redlinePercent, 0),
    wallpaperUrl: text(preferences.wallpaperUrl),
    wallpaperOpacity: plain("wallpaperOpacity"),
    wallpaperFrostBlur: clamped("wallpaperFrostBlur", clampWallpaperFrostBlur),
    interfaceScale: clamped("interfaceScale", clampInterfaceScale),
    usageRetentionDays: clamped("usageRetentionDays", clampUsageRetentionDays),
    budgetSoftCny: clampBudgetCny(preferences.budgetSoftCny),
    budgetHardCny: clampBudgetCny(preferences.budgetHardCny),
  };
  return new Map(
    Object.entries(lines).flatMap(([key, value]) =>
      value === undefined ? [] : [[key, typeof value === "string" ? flatText(value) : value] as const],
    ),
  );
}

type Plain = string | number | boolean;

/** The preferences that always have a value and are no record. */
type PlainPreference = {
  [Key in keyof UserPreferences]-?: UserPreferences[Key] extends Plain ? Key : never;
}[keyof UserPreferences];

function ofSameKind<Value extends Plain>(value: unknown, example: Value): Value | undefined {
  // The kind is all that the type of a preference says.
  return typeof value === typeof example ? (value as Value) : undefined;
}

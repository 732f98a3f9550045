import { existsSync } from "node:fs";
import {
  DEFAULT_USER_PREFERENCES,
  flatText,
  normalizeBudgetCaps,
  type UserPreferences,
  userPreferencesSchema,
} from "@tessary/shared-contracts";
import { type FlatLines, type NewFlatLines, readFlatFile, writeFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { preferencesPath } from "./interface-scale";

/** Earlier versions could only switch the frost of the wallpaper on, which meant this blur. */
const OLDER_FROST_BLUR = 20;

/** The file has no records: a member of one has a line of its own. */
const REDLINE_LINE = "contextCompaction.redlinePercent";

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

    /** Replaces the whole file: a preference that is not given is the default again. */
    writeUserPreferences(preferences: Partial<UserPreferences>): void {
      readUserPreferencesToChange();
      writeFlatFile(path, linesOf(preferences));
    },
  };
}

function preferencesIn(lines: FlatLines, log: Logger): UserPreferences {
  const blur = lines.get("wallpaperFrostBlur");
  const hasOlderFrost = typeof blur !== "number" && lines.get("wallpaperFrost") === true;
  const preferences = userPreferencesSchema.parse({
    ...Object.fromEntries(lines),
    contextCompaction: { redlinePercent: lines.get(REDLINE_LINE) },
    wallpaperFrostBlur: hasOlderFrost ? OLDER_FROST_BLUR : blur,
  });
  const { budgetSoftCny, budgetHardCny } = preferences;
  const caps = normalizeBudgetCaps(budgetSoftCny, budgetHardCny);
  if (caps.softClampedToHard) {
    const problem = "preferences: budgetSoftCny > budgetHardCny — soft line clamped to hard on read";
    log.warn({ budgetSoftCny, budgetHardCny }, problem);
  }
  return { ...preferences, budgetSoftCny: caps.softCny };
}

/** Pages send their preferences unchecked: a value of the wrong kind counts as not given. */
function linesOf(preferences: Partial<UserPreferences>): NewFlatLines {
  const { contextCompaction, ...others } = userPreferencesSchema.parse(preferences);
  const lines = { ...others, [REDLINE_LINE]: contextCompaction.redlinePercent };
  return new Map(
    Object.entries(lines).flatMap(([key, value]) =>
      value === undefined ? [] : [[key, typeof value === "string" ? flatText(value) : value] as const],
    ),
  );
}

import { mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { isRecord } from "@tessary/shared-contracts";

const CONSENT_FILE_VERSION = 1;

/** What the author chose, or nothing. "corrupt" is every file that holds something else. It never fails. */
export function readConsentFile<Choice extends string>(
  filePath: string,
  choices: readonly Choice[],
): Choice | "corrupt" | undefined {
  try {
    const file: unknown = JSON.parse(readFileSync(filePath, "utf8"));
    if (!isRecord(file)) return "corrupt";
    return file.consent === undefined ? undefined : (choices.find((choice) => choice === file.consent) ?? "corrupt");
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? undefined : "corrupt";
  }
}

/** Without a choice, the author is as good as never asked. */
export function writeConsentFile(filePath: string, choice?: { consent: string; updatedAt: Date }): void {
  mkdirSync(dirname(filePath), { recursive: true });
  atomicWriteFileSync(filePath, JSON.stringify({ version: CONSENT_FILE_VERSION, ...choice }, null, 2));
}

import { join } from "node:path";
import { normalizeSettingMdContent } from "@tessary/shared-contracts";
import { decodeFileToUtf8 } from "../files/decode-text";
import { readRegularFile } from "../files/read-regular-file";

/** The setting document with the prose that the author has chosen to imitate. */
export const STYLE_CARD_SETTING_ID = "style";
export const STYLE_CARD_FILE = `settings/${STYLE_CARD_SETTING_ID}.md`;

export const styleCardPath = (projectPath: string) => join(projectPath, STYLE_CARD_FILE);

/** Undefined when there is none. Throws when the file cannot be read. */
export async function readStyleCard(projectPath: string): Promise<string | undefined> {
  try {
    return normalizeSettingMdContent(decodeFileToUtf8(await readRegularFile(styleCardPath(projectPath))));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** The card below its front matter, which may also end the file. */
export function bodyOf(card: string): string {
  const end = card.startsWith("---\n") ? card.indexOf("\n---", 3) : -1;
  return end < 0 ? card : card.slice(end + "\n---".length).replace(/^\n/, "");
}

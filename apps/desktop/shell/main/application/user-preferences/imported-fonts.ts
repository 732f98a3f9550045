import { existsSync, readdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { Dialogs } from "@tessary/desktop-host";
import type { ImportedFont } from "@tessary/shared-contracts";
import { copyFileInto, pickFilesOfKind } from "../../ground/import-picked-files";

const FONT_MIME: Readonly<Record<string, string>> = {
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".ttc": "font/collection",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};
const FONT_EXTENSIONS: readonly string[] = Object.keys(FONT_MIME);

/** Fonts that the author brought along, kept beside the application's own data. */
export function createImportedFonts(userDataDir: string, dialogs: Dialogs) {
  const fontsDir = join(userDataDir, "fonts");

  const listImportedFonts = async (): Promise<ImportedFont[]> => {
    const files = existsSync(fontsDir) ? readdirSync(fontsDir) : [];
    const fonts: ImportedFont[] = [];
    for (const file of files) {
      // One after another: a Chinese font has tens of megabytes.
      const font = await readFont(join(fontsDir, file));
      if (font) fonts.push(font);
    }
    return fonts.sort((one, other) => one.family.localeCompare(other.family));
  };

  return {
    listImportedFonts,

    /** Answers all fonts, with or without new ones: a file that cannot be copied is simply not among them. */
    async importFonts(): Promise<ImportedFont[]> {
      for (const source of await pickFilesOfKind(dialogs, FONT_EXTENSIONS, { several: true })) {
        await copyFileInto(fontsDir, source, basename(source)).catch(() => undefined);
      }
      return listImportedFonts();
    },
  };
}

async function readFont(path: string): Promise<ImportedFont | undefined> {
  const extension = extname(path);
  const mime = FONT_MIME[extension.toLowerCase()];
  const bytes = mime && (await readFile(path).catch(() => undefined));
  if (!bytes) return undefined;
  return { family: basename(path, extension), dataUrl: `data:${mime};base64,${bytes.toString("base64")}` };
}

import { existsSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Dialogs } from "@tessary/desktop-host";
import { localFileAddress } from "@tessary/shared-contracts";
import { copyFileInto, pickFilesOfKind } from "../../ground/import-picked-files";

const WALLPAPER_EXTENSIONS: readonly string[] = [".png", ".jpg", ".jpeg", ".webp", ".gif", ".bmp", ".avif"];

/** The picture behind the pages. Which one shows is a preference; here lie the pictures themselves. */
export function createWallpaper(userDataDir: string, dialogs: Dialogs) {
  const wallpaperDir = join(userDataDir, "wallpaper");
  return {
    wallpaperDir,

    /** The address of a copy of the picked picture, or nothing when the author picked none. */
    async importWallpaper(): Promise<{ url: string } | null> {
      const [source] = await pickFilesOfKind(dialogs, WALLPAPER_EXTENSIONS, { several: false });
      return source ? { url: localFileAddress(await copyFileInto(wallpaperDir, source, basename(source))) } : null;
    },

    async clearWallpaper(): Promise<void> {
      const entries = existsSync(wallpaperDir) ? readdirSync(wallpaperDir) : [];
      // A picture that another program holds open stays; the next clearing takes it.
      await Promise.allSettled(entries.map((entry) => rm(join(wallpaperDir, entry), { recursive: true, force: true })));
    },
  };
}

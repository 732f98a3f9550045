/*
 * Saves a picture as a file in the project's media folder and tries to put it on the clipboard as
 * well. It is converted to PNG first where that works, and otherwise keeps its own bytes. A failed
 * copy only shows in the result, while a failed conversion call or write is thrown to the caller.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import type { Pictures } from "@tessary/desktop-host";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { makeMediaFolder, pruneMediaDir } from "./media-folder";
import { sniffImageFormat } from "./picture-format";

export interface ManualExportNeeds {
  pictures: Pick<Pictures, "toPng" | "copyPicture">;
  log: Logger;
}

export interface ExportedPicture {
  path: string;
  /** Also on the clipboard. */
  isCopied: boolean;
}

/** Puts a picture where the author can take it to a vision program of their own. */
export async function exportPicture(
  bytes: Uint8Array,
  projectDir: string,
  { pictures, log }: ManualExportNeeds,
): Promise<ExportedPicture> {
  const png = await pictures.toPng(bytes);
  const folder = makeMediaFolder(projectDir);
  // Without a PNG the extension follows the first bytes, and is "img" for an unknown format.
  const extension = png ? "png" : (sniffImageFormat(bytes) ?? "img");
  const path = join(folder, `${Date.now()}-${randomUUID().slice(0, 8)}.${extension}`);
  atomicWriteFileSync(path, png ?? bytes);
  // Only a converted picture is offered to the clipboard.
  const isCopied = png !== undefined && (await copy(png));
  // Comes after the write, so that the new file counts towards the limit.
  await pruneMediaDir(folder);
  return { path, isCopied };

  async function copy(picture: Uint8Array): Promise<boolean> {
    try {
      await pictures.copyPicture(picture);
      return true;
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "visionAnalysis: clipboard copy failed (file export still ok)");
      return false;
    }
  }
}

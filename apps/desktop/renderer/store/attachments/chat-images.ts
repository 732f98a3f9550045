/*
 * Takes the author's pictures from file to attachment: compressed if needed, hashed, saved into
 * the project, then added to the next message. A chip for each picture carries its state from
 * "uploading" to "ready" or "error", and the picture's work goes on only while that chip exists
 * and the project is still open.
 */
import { type BrimelDesktop, errorMessage, type ImageRelayProgress } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { normalizePath, normalizeRelativePath } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import { compressChatImage } from "./compress-image";
import { createUploadChips, type UploadErrorKind } from "./pending-attachments";

export interface ChatImageActions {
  /** Saves pictures into the project and adds them to the next message. Their chips tell of failures. */
  uploadChatImages(files: readonly File[]): Promise<void>;
}

export const createChatImageActions: CreateSlice<ChatImageActions> = (set, get, desktop) => {
  const chips = createUploadChips(set, get);

  return {
    async uploadChatImages(files) {
      const projectPath = get().currentProject?.path;
      if (!projectPath) return;
      const isStillOpen = stillOpen(get);
      // All chips begin before the first picture is worked on, so that those waiting show too.
      const uploads = files.map((file) => {
        const label = file.name || "image";
        return { file, label, id: chips.begin({ state: "uploading", label, variant: "image" }) };
      });
      // One after another: each may take tens of megabytes while it is at work.
      for (const { file, label, id } of uploads) {
        if (!isStillOpen()) return;
        await attach(file, label, { id, projectPath, isWanted: () => isStillOpen() && chips.exists(id) });
      }
    },
  };

  async function attach(
    file: File,
    label: string,
    { id, projectPath, isWanted }: { id: string; projectPath: string; isWanted(): boolean },
  ) {
    // Without a kind the key is left out altogether, as for a failed save.
    const fail = (errorKind?: UploadErrorKind) => chips.change(id, { state: "error", ...(errorKind && { errorKind }) });
    if (!isWanted()) return;
    const picture = await compressChatImage(file);
    // Asked again after each wait, since the author may have removed the chip or opened another
    // project meanwhile.
    if (!isWanted()) return;
    if (!picture.ok) {
      fail(picture.reason);
      return;
    }
    const { bytes, b64, mimeType, dataUrl } = picture;
    chips.change(id, { thumbDataUrl: dataUrl });
    // Taken from the bytes that are saved, thus after compression. A failed hash becomes undefined
    // and ends below as an error.
    const b64hash = await sha256Hex(bytes).catch(() => undefined);
    if (!isWanted()) return;
    if (!b64hash) {
      fail("decode-failed");
      return;
    }
    try {
      const saved = await saveChatImage(desktop, projectPath, {
        b64Json: b64,
        mimeType,
        fileName: imageFileStem(label),
      });
      if (!isWanted()) return;
      // The path that the save answers serves as id and path, not the name asked for.
      const path = saved.relativePath;
      const ready = { state: "ready", label, variant: "image", thumbDataUrl: dataUrl } as const;
      chips.finish(id, { type: "image", id: path, label, path, b64hash }, ready);
    } catch (error) {
      console.warn("[uploadChatImages]", errorMessage(error));
      fail();
    }
  }
};

/** A picture of a message, from the project folder on, as the system finds it. */
export const chatImageAbsolutePath = (projectPath: string, relativePath: string): string =>
  `${normalizePath(projectPath)}/${normalizeRelativePath(relativePath)}`;

/** Hears how far the pictures of a message are described for a model that cannot see. Answers how to stop that. */
export const subscribeImageRelayProgress = (
  desktop: BrimelDesktop,
  onProgress: (progress: ImageRelayProgress) => void,
): (() => void) => desktop.onImageRelayProgress(onProgress);

const saveChatImage = (
  desktop: BrimelDesktop,
  projectPath: string,
  picture: { b64Json: string; mimeType: string; fileName: string },
) => desktop.saveBase64Image(projectPath, { ...picture, directory: "inbox/images", notify: true });

async function sha256Hex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  // Two digits for each byte, so 10 becomes "0a"; the 32 bytes of the digest make 64 characters.
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/**
 * Drops only the last extension: "map.v2.png" gives "map.v2". A bare ".png" leaves nothing and
 * gets a name from the clock.
 */
export const imageFileStem = (label: string): string => label.replace(/\.[^.]*$/, "").trim() || `image-${Date.now()}`;

import { open, stat } from "node:fs/promises";

/**
 * A long text in memory that all threads see. A plain string or buffer is copied for the other thread while its sender
 * waits: that of a novel takes a tenth of a second.
 */
export type SharedText = SharedArrayBuffer;

const ENCODING = "utf16le";

export function shareText(text: string): SharedText {
  const shared = new SharedArrayBuffer(text.length * 2);
  Buffer.from(shared).write(text, ENCODING);
  return shared;
}

export const lengthOfShared = (shared: SharedText): number => shared.byteLength / 2;

export function readSharedText(shared: SharedText): string {
  return Buffer.from(shared).toString(ENCODING);
}

/** The text as it goes into a file. */
export function shareAsFile(text: string): Uint8Array {
  const bytes = Buffer.from(new SharedArrayBuffer(Buffer.byteLength(text)));
  bytes.write(text);
  return bytes;
}

/** In bytes. What is longer is read in a text thread: the author's next click would wait for it. */
export const LONG_FILE_BYTES = 1_000_000;

/** The content of a file for another thread. */
export async function readSharedFile(path: string): Promise<Buffer> {
  // Opening a pipe never ends.
  if (!(await stat(path)).isFile()) throw new Error(`Not a regular file: ${path}`);
  const file = await open(path);
  try {
    const bytes = Buffer.from(new SharedArrayBuffer((await file.stat()).size));
    let length = 0;
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}

import { extname } from "node:path";
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { unzipSync } from "fflate";

/** Small beside what a thread may hold, and hundreds of chapters. */
const READ_AHEAD_BYTES = 4 * 1024 * 1024;

export type BoundedArchive = ReturnType<typeof boundedArchive>;

/**
 * A ZIP file from a stranger: a few bytes can unpack to any size. No entry is unpacked that gives more bytes than `limit`
 * for its size, and none grows beyond the size that it gives. Throws for what is no archive.
 */
export function boundedArchive(bytes: Uint8Array, limit: number) {
  const sizes = new Map<string, number>();
  const alike = new Map<string, string>();
  unzipSync(bytes, {
    filter({ name, originalSize }) {
      if (!sizes.has(name)) sizes.set(name, originalSize);
      const written = likeness(name);
      if (!alike.has(written)) alike.set(written, name);
      return false;
    },
  });
  const entryOf = (name: string): string => (sizes.has(name) ? name : (alike.get(likeness(name)) ?? name));
  let ahead: Record<string, Uint8Array> = {};

  /** The whole directory is gone through to find one entry, so the entry brings its followers of the same kind along. */
  const unpackFrom = (first: string) => {
    let hasBegun = false;
    let room = READ_AHEAD_BYTES;
    return unzipSync(bytes, {
      filter({ name, originalSize }) {
        if (!hasBegun) {
          hasBegun = name === first;
          return hasBegun && originalSize <= limit;
        }
        if (name === first || extname(name) !== extname(first)) return false;
        room -= originalSize;
        return room >= 0;
      },
    });
  };

  return {
    /** In bytes, as the archive gives it; nothing for an entry that is not there. */
    sizeOf: (name: string): number | undefined => sizes.get(entryOf(name)),

    /** The text of the entry, whatever its encoding; nothing for one that is too large or not there. */
    readText(path: string): string | undefined {
      const name = entryOf(path);
      if (!sizes.has(name)) return undefined;
      if (!Object.hasOwn(ahead, name)) ahead = unpackFrom(name);
      const entry = Object.hasOwn(ahead, name) ? ahead[name] : undefined;
      return entry && decodeFileToUtf8(entry);
    },
  };
}

const ONLY_BYTES = /^[\0-\xff]*$/;

/**
 * The same for names that readers on most systems take for one. Some archives do not say that their names are UTF-8, or
 * hold them as an older system wrote them: these come as a character for each byte.
 */
function likeness(name: string): string {
  const written = ONLY_BYTES.test(name) ? decodeFileToUtf8(Buffer.from(name, "latin1")) : name;
  return written.replaceAll("\\", "/").normalize("NFC").toLowerCase();
}

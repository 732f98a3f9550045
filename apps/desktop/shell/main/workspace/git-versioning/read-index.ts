import { join } from "node:path";
import { gitFiles } from "./git-files";
import { findGitFolder, type Repository } from "./repository";

/** A file as it was when it was last made ready for a version. */
export interface IndexEntry {
  oid: string;
  mode: number;
  size: number;
  /** Milliseconds since 1970, with fractions. */
  modified: number;
  /** Left out of the working tree on purpose. */
  isSkipped: boolean;
}

const HEADER_BYTES = 12;
const PATH_AT = 62;
const STAGE_BITS = 0x3000;
const EXTENDED = 0x4000;
const SKIPPED = 0x4000;

/**
 * The repository's index, by path. The git library reads it too, but keeps the sizes and time stamps to itself; with them
 * nearly every file is known to be unchanged without a look into it.
 */
export async function readIndex({ dir }: Repository): Promise<Map<string, IndexEntry>> {
  const file = join(await findGitFolder(dir), "index");
  const bytes = Buffer.from(await gitFiles.promises.readFile(file).catch(whenMissing));
  try {
    return entriesOf(bytes);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new Error(`版本管理的索引已损坏。删除这个文件后，可以照常保存版本：${file}`, { cause: error });
  }
}

/** Throws a RangeError where an entry goes beyond the end. */
function entriesOf(bytes: Buffer): Map<string, IndexEntry> {
  const entries = new Map<string, IndexEntry>();
  if (bytes.length === 0) return entries;
  const version = bytes.readUInt32BE(4);
  if (version !== 2 && version !== 3) throw new Error(`Unsupported version of the git index: ${version}`);
  const count = bytes.readUInt32BE(8);
  for (let number = 0, at = HEADER_BYTES; number < count; number++) {
    const flags = bytes.readUInt16BE(at + 60);
    const isExtended = (flags & EXTENDED) !== 0;
    const pathAt = at + PATH_AT + (isExtended ? 2 : 0);
    const pathEnd = bytes.indexOf(0, pathAt);
    if (pathEnd === -1) throw new RangeError("A path of the git index has no end");
    entries.set(bytes.toString("utf8", pathAt, pathEnd), {
      oid: bytes.toString("hex", at + 40, at + 60),
      mode: bytes.readUInt32BE(at + 24),
      // Of a file that two branches changed there is no single state.
      size: (flags & STAGE_BITS) === 0 ? bytes.readUInt32BE(at + 36) : Number.NaN,
      modified: bytes.readUInt32BE(at + 8) * 1000 + bytes.readUInt32BE(at + 12) / 1e6,
      isSkipped: isExtended && (bytes.readUInt16BE(at + PATH_AT) & SKIPPED) !== 0,
    });
    // One to eight zero bytes fill each entry up to a multiple of eight.
    at += (pathEnd - at + 8) & ~7;
  }
  return entries;
}

function whenMissing(error: NodeJS.ErrnoException): Buffer {
  if (error.code !== "ENOENT") throw error;
  return Buffer.alloc(0);
}

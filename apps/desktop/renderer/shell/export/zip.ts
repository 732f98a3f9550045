/**
 * Writes a ZIP archive in memory. Each entry becomes a local header, its name and its bytes;
 * meanwhile a directory record collects the same facts and the offset of that header. The records
 * follow all the files, and a closing record tells readers where the directory starts. Numbers are
 * written with the low byte first, and a checksum guards the content of each entry.
 */
export interface ZipEntry {
  name: string;
  content: string;
}

const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_HEADER = 0x02014b50;
const END_OF_DIRECTORY = 0x06054b50;
/** Version 2.0 of the format reads it all. */
const VERSION = 20;
/**
 * Bit 11 of the flags: names are read as UTF-8.
 */
const NAMES_ARE_UTF8 = 0x0800;

/** An archive of uncompressed files without dates. */
export function createZip(entries: readonly ZipEntry[]): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder();
  const files: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const { name, content } of entries) {
    const [nameBytes, data] = [encoder.encode(name), encoder.encode(content)];
    const { length } = data;
    // Both headers hold these in the same order: version needed, flags, method 0 for stored, time,
    // date, checksum.
    const facts = [short(VERSION), short(NAMES_ARE_UTF8), short(0), short(0), short(0), long(crc32(data))];
    // Stored data has equal compressed and uncompressed sizes. Lengths count bytes, not
    // characters; the last zero is the extra field.
    const sizes = [long(length), long(length), short(nameBytes.length), short(0)];
    const file = joined([long(LOCAL_HEADER), ...facts, ...sizes, nameBytes, data]);
    // No comment, first disk, no attributes; then where the file begins.
    const place = [short(0), short(0), short(0), long(0), long(offset)];
    directory.push(joined([long(DIRECTORY_HEADER), short(VERSION), ...facts, ...sizes, ...place, nameBytes]));
    files.push(file);
    offset += file.length;
  }
  const listing = joined(directory);
  const count = short(entries.length);
  // After the loop, offset is the length of all files and so the start of the directory.
  const end = [long(END_OF_DIRECTORY), short(0), short(0), count, count, long(listing.length), long(offset), short(0)];
  return joined([...files, listing, ...end]);
}

/**
 * The array keeps the low eight bits of each value: 0x0800 becomes 00 08. Above 65,535 here, or 32
 * bits in long, the number would wrap.
 */
const short = (value: number) => new Uint8Array([value, value >>> 8]);
const long = (value: number) => new Uint8Array([value, value >>> 8, value >>> 16, value >>> 24]);

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let rest = byte;
  for (let bit = 0; bit < 8; bit++) rest = rest & 1 ? (rest >>> 1) ^ 0xedb88320 : rest >>> 1;
  return rest;
});

export function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (const byte of bytes) crc = (CRC_TABLE[(crc ^ byte) & 0xff] ?? 0) ^ (crc >>> 8);
  // XOR gives a signed number; the shift by zero makes it unsigned.
  return (crc ^ 0xffffffff) >>> 0;
}

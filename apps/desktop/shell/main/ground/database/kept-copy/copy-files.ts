import { closeSync, existsSync, openSync, readSync } from "node:fs";
import type { Database } from "better-sqlite3";

/** The copy of a database lies beside it. */
export const copyOf = (file: string): string => `${file}.copy`;

/** Lies there while the database is known to be damaged. */
export const damageMarkOf = (file: string): string => `${file}.damaged`;

/** Raised before each copy: a database with a lower one than its copy has lost what came after. */
export const versionOf = (db: Database): number => Number(db.pragma("user_version", { simple: true }));

export const versionOfCopy = (file: string): number =>
  existsSync(copyOf(file)) ? readHeader(copyOf(file)).version : 0;

export interface DatabaseHeader {
  isDatabase: boolean;
  /** How long the whole file has to be. */
  bytes: number;
  /** What `PRAGMA user_version` sets. */
  version: number;
}

export function readHeader(file: string): DatabaseHeader {
  const header = Buffer.alloc(100);
  const descriptor = openSync(file, "r");
  try {
    readSync(descriptor, header, 0, header.length, 0);
  } finally {
    closeSync(descriptor);
  }
  const pageBytes = header.readUInt16BE(16);
  return {
    isDatabase: header.toString("latin1", 0, 16) === "SQLite format 3\0",
    // The longest page does not fit into its field.
    bytes: (pageBytes === 1 ? 65_536 : pageBytes) * header.readUInt32BE(28),
    version: header.readUInt32BE(60),
  };
}

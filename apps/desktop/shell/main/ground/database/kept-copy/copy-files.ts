import { closeSync, existsSync, openSync, readSync, renameSync, statSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { unusedStampedPath } from "../../path-safety/free-name";

/** The copy of a database lies beside it. */
export const copyOf = (file: string): string => `${file}.copy`;

/** Lies there while the database is known to be damaged. */
export const damageMarkOf = (file: string): string => `${file}.damaged`;

/** A mended database lies there until it is in its place. */
export const mendedOf = (file: string): string => `${file}.sound`;

/** To be asked before it is opened, since that makes it anew. */
export const isLost = (file: string): boolean =>
  existsSync(copyOf(file)) && !statSync(file, { throwIfNoEntry: false })?.size;

/** Since the last copy was made. An older one is then a backup that the author wants back. */
export const isPutThereSince = (file: string): boolean =>
  existsSync(copyOf(file)) && statSync(file).ctimeMs > statSync(copyOf(file)).ctimeMs;

/** It would be replaced, and the author may think better of their backup. */
export const setCopyAside = (file: string): void =>
  renameSync(
    copyOf(file),
    unusedStampedPath((stamp) => `${copyOf(file)}-${stamp}`),
  );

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

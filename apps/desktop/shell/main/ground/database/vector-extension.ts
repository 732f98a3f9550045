/*
 * Finds the sqlite-vec library and loads it into an open database, turning each failure into a
 * logged warning and false. The path reported by the npm package is tried first, then the copy
 * under the resources folder. Just one path is handed to loadExtension: if that load fails, the
 * other candidate is not tried.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { getLoadablePath } from "sqlite-vec";
import type { Logger } from "../logging/process-logger";

/**
 * A platform without an entry here makes packagedPath answer undefined, which ends as the "no
 * loadable binary" warning.
 */
const LIBRARY_SUFFIXES: Partial<Record<NodeJS.Platform, string>> = { win32: "dll", darwin: "dylib", linux: "so" };

/** Answers whether vector tables can be used. Without them search runs on full text alone. */
export function loadSqliteVec(db: Database, resourcesDir: string, log: Logger): boolean {
  const path = resolveExtensionPath(resourcesDir);
  if (path === undefined) {
    const { platform, arch } = process;
    log.warn({ platform, arch }, "sqlite-vec: no loadable binary found for this platform — vector features disabled");
    return false;
  }
  try {
    db.loadExtension(path);
    log.info({ path }, "sqlite-vec extension loaded");
    return true;
  } catch (error) {
    log.warn({ err: errorMessage(error), path }, "sqlite-vec: loadExtension failed — vector features disabled");
    return false;
  }
}

function resolveExtensionPath(resourcesDir: string): string | undefined {
  // Order matters, as find stops at the first path that exists on disk.
  return [installedPath(), packagedPath(resourcesDir)].find((path) => path !== undefined && existsSync(path));
}

function installedPath(): string | undefined {
  try {
    return getLoadablePath();
  } catch {
    // The package knows no binary for this platform; the application may still ship one.
    return undefined;
  }
}

/** The copy that lies unpacked among the application's resources. */
export function packagedPath(
  resourcesDir: string,
  platform: NodeJS.Platform = process.platform,
  musl = isMusl(),
): string | undefined {
  const suffix = LIBRARY_SUFFIXES[platform];
  if (!suffix) return undefined;
  // On Linux x64 this gives linux-x64, or linux-x64-musl where musl is the C library; other
  // platforms ignore the musl flag.
  const folder = `${platform}-${process.arch}${platform === "linux" && musl ? "-musl" : ""}`;
  return join(resourcesDir, "sqlite-vec", "dist", folder, `vec0.${suffix}`);
}

function isMusl(): boolean {
  try {
    // The musl loader lies in /lib under a name such as ld-musl-x86_64.so.1.
    return readdirSync("/lib").some((name) => name.startsWith("ld-musl-"));
  } catch {
    // A system without a readable /lib, such as Windows, counts as not musl.
    return false;
  }
}

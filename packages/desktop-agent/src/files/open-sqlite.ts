import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type Sqlite from "better-sqlite3";

const require = createRequire(import.meta.url);
let driver: typeof Sqlite | undefined;

/** Loads the driver with the first file, so that whoever needs no database does without it. */
export function openSqlite(file: string, options?: Sqlite.Options): Sqlite.Database {
  driver ??= require(driverForNode20() ?? "better-sqlite3") as typeof Sqlite;
  return new driver(file, options);
}

/** Node 20 ends without a word when it loads the current driver. The setup puts an older one beside itself for it. */
function driverForNode20(): string | undefined {
  if (Number.parseInt(process.versions.node, 10) >= 22) return undefined;
  const repository = join(dirname(require.resolve("better-sqlite3/package.json")), "../..");
  return join(repository, "scripts/setup/database-for-node-20/node_modules/better-sqlite3");
}

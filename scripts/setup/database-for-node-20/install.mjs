// Node 20 cannot load the database that all later versions use. This older one has to be downloaded or compiled for it.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { npm, packagesMatchLock } from "../npm.mjs";
import { canInstallSystemPackages, installSystemPackages, onPath } from "../system-packages.mjs";

const folder = fileURLToPath(new URL("./", import.meta.url));
const compiled = join(folder, "node_modules/better-sqlite3/build/Release/better_sqlite3.node");

export async function installDatabaseForNode20() {
  if (Number.parseInt(process.versions.node, 10) >= 22) return;
  if (packagesMatchLock(folder) && existsSync(compiled)) return;
  if (canInstallSystemPackages() && !(onPath("g++") && onPath("make") && onPath("python3"))) {
    installSystemPackages(["g++", "make", "python3"]);
  }
  console.log("Installing the database for Node.js 20 …");
  // Without its script the package is of no use, whatever is set for others.
  if (!(await npm(folder, "ci", "--silent", "--ignore-scripts=false", ...ownHeaders())) || !existsSync(compiled)) {
    console.error(
      "The database for Node.js 20 could be neither downloaded nor compiled. Node.js 22 and later need neither: https://nodejs.org",
    );
    process.exit(1);
  }
  if (spawnSync(process.execPath, [join(folder, "keep-compiled-database.mjs")]).status !== 0) {
    console.warn("The compiled database could not be kept for the next installation, which will take longer.");
  }
}

/** Most installations of Node bring the headers that compiling takes. Without them they are downloaded. */
function ownHeaders() {
  const installation = dirname(dirname(process.execPath));
  return existsSync(join(installation, "include/node/node.h")) ? [`--nodedir=${installation}`] : [];
}

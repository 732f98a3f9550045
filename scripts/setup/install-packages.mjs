import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { canInstallSystemPackages, installSystemPackages, onPath } from "./system-packages.mjs";

const repository = fileURLToPath(new URL("../../", import.meta.url));

/** Brings node_modules to what the lock file names. Nothing runs when it is there already. */
export function installPackages() {
  if (packagesMatchLock()) return;
  // The database is compiled where no ready-made binary can be had.
  if (canInstallSystemPackages() && !(onPath("g++") && onPath("make") && onPath("python3"))) {
    installSystemPackages(["g++", "make", "python3"]);
  }
  console.log("Installing packages …");
  npm("ci");
  const keeper = join(repository, "scripts/setup/keep-compiled-database.mjs");
  if (spawnSync(process.execPath, [keeper]).status !== 0) {
    console.warn("The compiled database could not be kept for the next installation, which will take longer.");
  }
}

function packagesMatchLock() {
  try {
    const wanted = lockedPackages("package-lock.json");
    const installed = lockedPackages("node_modules/.package-lock.json");
    return Object.entries(wanted).every(
      ([path, { version, optional }]) => path === "" || optional || installed[path]?.version === version,
    );
  } catch {
    return false;
  }
}

const lockedPackages = (file) => JSON.parse(readFileSync(join(repository, file), "utf8")).packages;

function npm(...args) {
  const options = { cwd: repository, stdio: ["ignore", "inherit", "inherit"] };
  // Under `npm start` npm names its own script, which spares us the shell that Windows needs for npm.cmd.
  const script = process.env.npm_execpath;
  const { status } = script?.endsWith(".js")
    ? spawnSync(process.execPath, [script, ...args], options)
    : spawnSync("npm", args, { ...options, shell: process.platform === "win32" });
  if (status !== 0) process.exit(status ?? 1);
}

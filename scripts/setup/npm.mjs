import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

/** The packages in a folder are exactly those that its lock file names. */
export function packagesMatchLock(folder) {
  const packagesIn = (file) => JSON.parse(readFileSync(join(folder, file), "utf8")).packages;
  try {
    const installed = packagesIn("node_modules/.package-lock.json");
    return Object.entries(packagesIn("package-lock.json")).every(
      ([path, { version, optional }]) => path === "" || optional || installed[path]?.version === version,
    );
  } catch {
    return false;
  }
}

/**
 * Answers whether npm did it. Ctrl+C reaches npm as well, which then takes back what it has begun: this process ends only
 * after it, so that the next start finds nothing half done.
 */
export async function npm(folder, ...args) {
  let isCancelled = false;
  const cancel = () => {
    if (!isCancelled) console.log("\nEnding as soon as npm has left everything in order …");
    isCancelled = true;
  };
  process.on("SIGINT", cancel);
  const code = await run(folder, args);
  process.off("SIGINT", cancel);
  if (isCancelled) process.exit(130);
  return code === 0;
}

function run(cwd, args) {
  const options = { cwd, stdio: ["ignore", "inherit", "inherit"] };
  // Under `npm start` npm names its own script, which spares us the shell that Windows needs for npm.cmd. Others that
  // start scripts name theirs in the same place.
  const script = process.env.npm_execpath ?? "";
  const child = /[\\/]npm-cli\.js$/.test(script)
    ? spawn(process.execPath, [script, ...args], options)
    : spawn("npm", args, { ...options, shell: process.platform === "win32" });
  return new Promise((resolve) => child.on("error", resolve).on("close", resolve));
}

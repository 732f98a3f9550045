import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const repository = fileURLToPath(new URL("../../", import.meta.url));
const noted = join(repository, "apps/desktop/dist/built-from");

/** Builds the application unless it was built from exactly these files. */
export default function buildWhatChanged() {
  const sources = fingerprint();
  if (sources === lastBuild()) return;
  console.log("Building Tessary …");
  rmSync(noted, { force: true });
  // In a process of its own, so that the application does not start with a bundler in its memory.
  const builder = fileURLToPath(new URL("./run-build.mjs", import.meta.url));
  const { status } = spawnSync(process.execPath, [builder], { stdio: ["ignore", "inherit", "inherit"] });
  if (status !== 0) throw new Error("The build failed.");
  writeFileSync(noted, sources);
}

export const isBuilt = () => fingerprint() === lastBuild();

function lastBuild() {
  try {
    return readFileSync(noted, "utf8");
  } catch {
    return undefined;
  }
}

/** Sizes and time stamps say as much as the contents and are read in a few milliseconds. */
function fingerprint() {
  const places = ["apps", "packages", "rulesets", "scripts/build", "package-lock.json"];
  const hash = createHash("sha256");
  const visit = (path) => {
    const { size, mtimeMs } = statSync(path);
    hash.update(`${path}\n${size}\n${mtimeMs}\n`);
  };
  const walk = (folder) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isFile()) visit(path);
      else if (entry.isDirectory() && entry.name !== "node_modules" && entry.name !== "dist") walk(path);
    }
  };
  for (const place of places.map((name) => join(repository, name))) {
    if (statSync(place).isDirectory()) walk(place);
    else visit(place);
  }
  return hash.digest("hex");
}

// better-sqlite3 looks for a ready-made binary in npm's cache before it compiles for a minute or more.
// This puts the one that was just compiled there, so that the next clean installation only unpacks it.
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";

const manifest = createRequire(import.meta.url).resolve("better-sqlite3/package.json");
const packageFolder = dirname(manifest);
const require = createRequire(manifest);
const pkg = require("./package.json");

process.env.npm_config_cache ??= execFileSync("npm", ["config", "get", "cache"]).toString().trim();
const { cachedPrebuild, getDownloadUrl } = require("prebuild-install/util");
const archive = cachedPrebuild(getDownloadUrl({ ...require("prebuild-install/rc")(pkg), pkg }));

if (!existsSync(archive)) {
  mkdirSync(dirname(archive), { recursive: true });
  execFileSync("tar", ["czf", archive, "-C", packageFolder, "build/Release/better_sqlite3.node"]);
}

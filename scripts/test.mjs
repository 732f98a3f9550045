// `npm test`: from a fresh clone to a tested build.
import "./setup/check-node.mjs";
import { spawnSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { inTurn } from "./setup/in-turn.mjs";
import { installPackages } from "./setup/install-packages.mjs";
import { canInstallSystemPackages, installSystemPackages, windowPackages } from "./setup/system-packages.mjs";

/** What the tests of dialogs, of the credential store and of the window on a screen need beside the window itself. */
const testedWith = ["dbus", "gnome-keyring", "openbox", "xauth", "xdotool", "xvfb"];

await inTurn(installPackages);
if (canInstallSystemPackages()) installSystemPackages([...windowPackages(), ...testedWith]);

// All of them run, so that one look at the output shows everything there is to mend.
const outcomes = [
  run("Types", "node_modules/typescript/bin/tsc", "-p", "."),
  run("Lint", "node_modules/@biomejs/biome/bin/biome", "check", "."),
  run("Tests", "node_modules/vitest/vitest.mjs", "run"),
];
process.exitCode = outcomes.every((succeeded) => succeeded) ? 0 : 1;

function run(title, program, ...args) {
  console.log(`\n${title}`);
  const cwd = fileURLToPath(new URL("../", import.meta.url));
  const { status } = spawnSync(process.execPath, [program, ...args], { cwd, stdio: ["ignore", "inherit", "inherit"] });
  return status === 0;
}

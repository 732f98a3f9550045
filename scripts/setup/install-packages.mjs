import { fileURLToPath } from "node:url";
import { installDatabaseForNode20 } from "./database-for-node-20/install.mjs";
import { npm, packagesMatchLock } from "./npm.mjs";

const repository = fileURLToPath(new URL("../../", import.meta.url));

/** Brings node_modules to what the lock file names. Nothing runs when it is there already. */
export async function installPackages() {
  if (!packagesMatchLock(repository)) {
    console.log("Installing packages …");
    if (!(await npm(repository, "ci", "--loglevel=error"))) {
      console.error("The packages could not be installed. Check your connection and the registry that npm is set to.");
      process.exit(1);
    }
  }
  await installDatabaseForNode20();
}

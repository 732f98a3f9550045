// `npm start`: from a fresh clone to the open window. Uses nothing but Node until the packages are there.
import "./setup/check-node.mjs";
import buildWhatChanged, { isBuilt } from "./build/build-what-changed.mjs";
import { ensureBrowser } from "./setup/ensure-browser.mjs";
import { inTurn } from "./setup/in-turn.mjs";
import { installPackages } from "./setup/install-packages.mjs";

const buildDir = new URL("../apps/desktop/dist/", import.meta.url);

await inTurn(async () => {
  if (await isRunning()) {
    // The open window still reads the files of its own version.
    if (!isBuilt()) console.log("Tessary is open. The new version comes with its next start.");
    return;
  }
  await installPackages();
  buildWhatChanged();
  await ensureBrowser(buildDir);
});
await import(new URL("main/main.js", buildDir).href);

async function isRunning() {
  try {
    const application = await import(new URL("main/is-running.js", buildDir).href);
    return await application.isRunning();
  } catch {
    return false; // Nothing was built yet.
  }
}

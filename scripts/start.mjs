// `npm start`: from a fresh clone to the open window. Uses nothing but Node until the packages are there.
import buildWhatChanged from "./build/build-what-changed.mjs";
import { ensureBrowser } from "./setup/ensure-browser.mjs";
import { installPackages } from "./setup/install-packages.mjs";

const buildDir = new URL("../apps/desktop/dist/", import.meta.url);

await installPackages();
buildWhatChanged();
await ensureBrowser(buildDir);
await import(new URL("main/main.js", buildDir).href);

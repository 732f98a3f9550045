// `node scripts/take-readme-picture.mjs`: takes the picture at the top of the README anew, from the running application.
import { runnerImport } from "vite";
import buildWhatChanged from "./build/build-what-changed.mjs";

buildWhatChanged();
await runnerImport("./scripts/readme-picture.ts", { configFile: false });

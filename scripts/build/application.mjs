// What the application is made of, for the build and for the development server.
import { cp, rm } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { build } from "vite";
import { interfaceTexts } from "./interface-texts.mjs";
import { buildToolServer } from "./tool-server.mjs";
import { workspaceAhead } from "./workspace-ahead.mjs";

const repository = fileURLToPath(new URL("../../", import.meta.url));
const desktop = `${repository}apps/desktop/`;

/** Each becomes a file of its own beside the main process: what others start or import by name. */
const programs = {
  main: `${desktop}shell/main/main.ts`,
  "start-desktop": `${desktop}shell/main/application/start-up/start-desktop.ts`,
  "find-browser": `${repository}packages/desktop-host/src/browser/find-browser.ts`,
  "is-running": `${repository}packages/desktop-host/src/lifecycle/is-running.ts`,
  "text-thread": `${desktop}shell/main/text-thread.ts`,
  "master-key-process": `${repository}packages/desktop-host/src/credentials/master-key-process.js`,
};

/** Compiled for this machine, or looking for files beside their own. */
const leftInNodeModules = [
  "@napi-rs/keyring",
  "@node-rs/jieba",
  "pdfjs-dist",
  "pino",
  "pino-pretty",
  "sharp",
  "sqlite-vec",
];

/** The browser reads each file of the page's first code in a thread of its own, and what holds Chinese takes longer. */
const readSideBySide = [
  { name: "texts-en", test: /locales[\\/]en-US/ },
  { name: "texts-zh", test: /locales[\\/]zh-CN/ },
  { name: "schemas", test: /node_modules[\\/]zod/ },
];

const common = { configFile: false, logLevel: "warn" };

export const pages = { ...common, root: `${desktop}renderer`, plugins: [react(), interfaceTexts, workspaceAhead] };

export async function buildApplication() {
  const outDir = `${desktop}dist/`;
  await Promise.all([
    build({
      ...pages,
      build: {
        outDir: `${outDir}renderer`,
        emptyOutDir: true,
        target: "chrome120",
        chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
        rollupOptions: { output: { codeSplitting: { groups: readSideBySide } } },
      },
    }),
    // Whatever the environment says, this build shows its own pages and opens no port.
    buildMainProcess(outDir, { "process.env.BRIMEL_DEV_SERVER": "undefined" }),
  ]);
}

/** Returns the folder that was built. */
export async function buildForDevelopment() {
  const outDir = `${desktop}.build/`;
  await buildMainProcess(outDir);
  return outDir;
}

/** The folders above hold modules of the other kind. */
const saidToBeCommonJs = {
  name: "package.json of the main process",
  generateBundle() {
    this.emitFile({ type: "asset", fileName: "package.json", source: JSON.stringify({ type: "commonjs" }) });
  },
};

async function buildMainProcess(outDir, define = {}) {
  const mainProcess = {
    ...common,
    root: desktop,
    define,
    plugins: [saidToBeCommonJs],
    ssr: { noExternal: true, external: leftInNodeModules },
    build: {
      ssr: true,
      outDir: `${outDir}main`,
      emptyOutDir: true,
      target: "node20",
      rollupOptions: {
        input: programs,
        output: {
          // Node can keep such files compiled: `ground/compiled-code.ts`.
          format: "cjs",
          strict: true,
          entryFileNames: "[name].js",
          chunkFileNames: "[name]-[hash].js",
          // Node reads it a quarter faster, and errors still name their functions.
          minify: { compress: false, mangle: false, codegen: { removeWhitespace: true } },
        },
      },
    },
  };
  // One expression whose value is the function that builds the desktop API, ready to be put into every page.
  const pageBridge = {
    ...common,
    root: desktop,
    build: {
      outDir: `${outDir}page-bridge`,
      emptyOutDir: true,
      target: "chrome120",
      lib: {
        entry: `${desktop}page-bridge/build-desktop-api.ts`,
        formats: ["iife"],
        name: "buildDesktopApi",
        fileName: () => "page-bridge.js",
      },
      rollupOptions: { output: { postBanner: "(() => {", postFooter: "return buildDesktopApi })()" } },
    },
  };
  await Promise.all([
    build(mainProcess),
    build(pageBridge),
    buildToolServer(`${outDir}agy-bridge`),
    copyRulesets(`${outDir}rulesets`),
  ]);
}

/** Anew, so that no rule stays behind that its ruleset has dropped. */
async function copyRulesets(target) {
  await rm(target, { recursive: true, force: true });
  await cp(`${repository}rulesets`, target, { recursive: true });
}

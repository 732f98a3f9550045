// Builds each bench like the application itself, runs it, and prints one table. Each has a process of its own: what one
// leaves in memory must not slow the next.
// `node bench/run.mjs scene-graph` runs only the benches whose names hold one of the words.
import { spawnSync } from "node:child_process";
import { readdirSync, rmSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { interfaceTexts } from "../scripts/build/interface-texts.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
// A folder of its own, so that two runs at once leave each other alone.
const outDir = `${root}.build/bench/${process.pid}`;
process.on("exit", () => rmSync(outDir, { recursive: true, force: true }));
const wanted = process.argv.slice(2);
const subjects = readdirSync(`${root}bench`)
  .filter((file) => file.endsWith(".bench.ts"))
  .map((file) => file.slice(0, -".bench.ts".length))
  .filter((subject) => wanted.length === 0 || wanted.some((word) => subject.includes(word)));
if (subjects.length === 0) throw new Error(`No bench matches ${wanted.join(" ")}`);

await build({
  root,
  configFile: false,
  logLevel: "warn",
  plugins: [interfaceTexts],
  ssr: { noExternal: [/^@tessary\//] },
  build: {
    ssr: true,
    outDir,
    emptyOutDir: true,
    target: "node20",
    rollupOptions: {
      input: {
        "run-one": `${root}bench/run-one.ts`,
        "text-thread": `${root}apps/desktop/shell/main/text-thread.ts`,
        ...Object.fromEntries(subjects.map((subject) => [subject, `${root}bench/${subject}.bench.ts`])),
      },
      preserveEntrySignatures: "strict",
      output: { entryFileNames: "[name].mjs", chunkFileNames: "parts/[name]-[hash].mjs" },
    },
  },
});

for (const subject of subjects) {
  const { status, signal } = spawnSync(process.execPath, [`${outDir}/run-one.mjs`, subject], { stdio: "inherit" });
  if (status === 0) continue;
  console.error(`${subject} failed (${signal ?? status})`);
  process.exitCode = 1;
}

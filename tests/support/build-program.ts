/*
 * Bundles a TypeScript entry with Vite into a new folder, where `program.mjs` is the file to
 * start. The caller owns that folder until it calls `remove`.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

const buildFolder = fileURLToPath(new URL("../../.build/programs/", import.meta.url));

export interface BuiltProgram {
  folder: string;
  file: string;
  remove(): void;
}

/** Makes a program of a TypeScript file, for a process or thread of its own. */
export async function buildProgram(entry: URL): Promise<BuiltProgram> {
  mkdirSync(buildFolder, { recursive: true });
  // The path ends in a slash, so the random name becomes a folder inside it. Node looks for the
  // external packages in the folders above the program, which a place outside the repository would
  // not offer.
  const folder = mkdtempSync(buildFolder);
  await build({
    configFile: false,
    logLevel: "warn",
    ssr: {
      noExternal: true,
      external: ["sqlite-vec", "pino", "sharp", "@napi-rs/keyring", "pdfjs-dist"],
    },
    build: {
      ssr: fileURLToPath(entry),
      outDir: folder,
      emptyOutDir: true,
      target: "node20",
      rollupOptions: { output: { entryFileNames: "program.mjs" } },
    },
  });
  return { folder, file: join(folder, "program.mjs"), remove: () => rmSync(folder, { recursive: true }) };
}

export const buildTextThread = () =>
  buildProgram(new URL("../../apps/desktop/shell/main/text-thread.ts", import.meta.url));

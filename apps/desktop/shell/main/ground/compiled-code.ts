import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import { constants, Script } from "node:vm";
import { atomicWriteFileSync } from "@tessary/desktop-agent";

/** By then the window is up, and what the start has run is still in memory. */
const STARTED_MS = 10_000;
const FINGERPRINT_BYTES = 20;

const require = createRequire(import.meta.url);

/**
 * From here on Node takes the files of this program as it compiled them at an earlier start, which is half of the work of
 * loading them. That lies beside each file; a new build takes it away, and another version of Node makes it anew.
 */
export function reuseCompiledCode(): void {
  const loadModule = require.extensions[".js"];
  const compiledAnew = new Map<string, Script>();

  require.extensions[".js"] = (module, file) => {
    if (dirname(file) !== import.meta.dirname) return loadModule?.(module, file);
    const script = new Script(
      `((exports, require, module, __filename, __dirname) => {${readFileSync(file, "utf8")}\n})`,
      {
        filename: file,
        cachedData: readCompiled(file),
        importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
      },
    );
    if (script.cachedDataRejected !== false) compiledAnew.set(file, script);
    script.runInThisContext()(module.exports, createRequire(file), module, file, import.meta.dirname);
  };

  const keep = () => {
    for (const [file, script] of compiledAnew) {
      compiledAnew.delete(file);
      try {
        const code = script.createCachedData();
        atomicWriteFileSync(compiledBeside(file), [fingerprint(code), code]);
      } catch {
        // A program that lies where nobody may write starts as it is.
      }
    }
  };
  setTimeout(keep, STARTED_MS).unref();
  process.once("exit", keep);
}

const compiledBeside = (file: string) => `${file}.compiled`;
const fingerprint = (code: Buffer) => createHash("sha1").update(code).digest();

function readCompiled(file: string): Buffer | undefined {
  try {
    const kept = readFileSync(compiledBeside(file));
    const code = kept.subarray(FINGERPRINT_BYTES);
    // Node would run damaged code, and crash at every start.
    return fingerprint(code).equals(kept.subarray(0, FINGERPRINT_BYTES)) ? code : undefined;
  } catch {
    return undefined;
  }
}

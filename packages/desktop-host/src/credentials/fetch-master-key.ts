import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const KEY_BYTES = 32;
/** A locked store asks the author for its password first. */
const TIME_LIMIT_MS = 5 * 60_000;
const ACCOUNT = "credential-master-key";

/** The build places this script beside the main process's own file. */
const keyProcess = fileURLToPath(new URL("./master-key-process.js", import.meta.url));

/** The key that protects the author's credentials, or nothing when the system's store is missing, locked or silent. */
export async function fetchMasterKey(service: string): Promise<Buffer | undefined> {
  const asked = promisify(execFile)(process.execPath, [keyProcess, service, ACCOUNT], {
    timeout: TIME_LIMIT_MS,
    killSignal: "SIGKILL",
    windowsHide: true,
  });
  const stopAsking = () => asked.child.kill("SIGKILL");
  process.once("exit", stopAsking);
  try {
    const key = Buffer.from((await asked).stdout, "base64");
    return key.length === KEY_BYTES ? key : undefined;
  } catch {
    return undefined;
  } finally {
    process.off("exit", stopAsking);
  }
}

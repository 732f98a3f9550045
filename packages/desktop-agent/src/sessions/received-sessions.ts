import { setImmediate } from "node:timers/promises";
import { errorMessage, isRecord, PERMISSION_MODE_DEFAULT } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";
import { readMetaFile, storedSessionIds, writeSessionFile } from "./session-files";

/**
 * For a project that this computer has not known so far: whoever made its conversations has also chosen what agents may
 * do in them. From now on they propose their changes, until the author allows more.
 */
export async function withholdPermissions(projectPath: string): Promise<void> {
  for (const id of storedSessionIds(projectPath)) {
    const meta = readIfPossible(projectPath, id);
    if (!isRecord(meta) || meta.permissionMode !== "auto") continue;
    const withheld = { ...meta, permissionMode: PERMISSION_MODE_DEFAULT };
    writeSessionFile({ projectPath, id }, "meta", JSON.stringify(withheld, null, 2));
    await setImmediate();
  }
}

/** What cannot be read does not open as a conversation either, and must not spare the others. */
function readIfPossible(projectPath: string, sessionId: string): unknown {
  try {
    return readMetaFile(projectPath, sessionId);
  } catch (error) {
    logger.warn({ projectPath, sessionId, err: errorMessage(error) }, "received session could not be read");
    return undefined;
  }
}

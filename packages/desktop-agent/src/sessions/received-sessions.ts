import { setImmediate } from "node:timers/promises";
import { isRecord, PERMISSION_MODE_DEFAULT } from "@tessary/shared-contracts";
import { readMetaFile, storedSessionIds, writeSessionFile } from "./session-files";

/**
 * For a project that this computer has not known so far: whoever made its conversations has also chosen what agents may
 * do in them. From now on they propose their changes, until the author allows more.
 */
export async function withholdPermissions(projectPath: string): Promise<void> {
  for (const id of storedSessionIds(projectPath)) {
    const meta = readMetaFile(projectPath, id);
    if (!isRecord(meta) || meta.permissionMode !== "auto") continue;
    const withheld = { ...meta, permissionMode: PERMISSION_MODE_DEFAULT };
    writeSessionFile({ projectPath, id }, "meta", JSON.stringify(withheld, null, 2));
    await setImmediate();
  }
}

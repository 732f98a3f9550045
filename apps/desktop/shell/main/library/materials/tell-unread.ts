import { statSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { MaterialChangedEvent } from "@tessary/shared-contracts";
import { LONGEST_REST_MS } from "../../workspace/folder-watching/arriving-files";
import { stateOf } from "../../workspace/folder-watching/watch-tree";
import type { Lane } from "./lane";
import type { MaterialRegistrationResult } from "./register-material";

export type TellUnread = (lane: Lane, relPath: string, result: MaterialRegistrationResult) => void;

/**
 * Names a file that cannot be read to the author, who has put it into the folder without asking this application. What
 * another program is still writing cannot be read yet, and is registered again with its next change.
 */
export const createTellUnread =
  (sendMaterialChanged: (event: MaterialChangedEvent) => void): TellUnread =>
  async ({ scope, projectId, materialsRoot }, relPath, result) => {
    if (result.outcome !== "rejected") return;
    const stateNow = () => {
      try {
        return stateOf(statSync(join(materialsRoot, relPath)));
      } catch {
        return undefined; // It has gone again, or its disk has.
      }
    };
    const state = stateNow();
    await pause(LONGEST_REST_MS, undefined, { ref: false });
    if (state === undefined || stateNow() !== state) return;
    const unread = { name: basename(relPath), error: result.error ?? result.reason };
    sendMaterialChanged({ scope, projectId, reason: "unread", unread });
  };

/*
 * Answers the request to rebuild the craft index once the rebuild has ended, with its result
 * beside ok or with one of two error codes.
 */
import { errorMessage, type IndexRebuildReply } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { Craft } from "./craft";

export interface TessaryCraftChannelsNeeds {
  craft: Pick<Craft, "documents">;
  log: Logger;
}

/** The index of craft knowledge. */
export function registerTessaryCraftIpc(channels: DesktopChannels, { craft, log }: TessaryCraftChannelsNeeds): void {
  channels.answer("tessary:rebuild-craft-kb", async (): Promise<IndexRebuildReply> => {
    try {
      const rebuilt = await craft.documents.reindexAllCraft();
      log.info(rebuilt, "craft index rebuilt");
      return { ok: true, ...rebuilt };
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ err }, "craft index rebuild failed");
      // The code is chosen by the wording of the thrown error, in any letter case. If that wording
      // changes, a missing model is reported as operation-failed.
      return {
        ok: false,
        error: /no embedding model configured/i.test(err) ? "no-embedding-model" : "operation-failed",
      };
    }
  });
}

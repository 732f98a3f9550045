/*
 * Answers the pages' requests to read the usage figures and to clear the ledger by handing them to
 * the given `usage`. Both log a failure as a warning.
 */
import type { UsageClearReply } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { Usage } from "./usage";

export function registerUsageIpc(channels: DesktopChannels, { usage, log }: { usage: Usage; log: Logger }): void {
  channels.answer("usage:overview", () => {
    try {
      return usage.buildUsageOverview();
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "usage:overview failed (ledger read/lazy-prune error)");
      // The overview has no reply that stands for failure, so the error goes on to the channel;
      // clearing answers `ok: false` instead.
      throw error;
    }
  });

  channels.answer("usage:clear", (): UsageClearReply => {
    try {
      return { ok: true, deleted: usage.clearLedger() };
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "usage:clear failed (ledger clear error)");
      return { ok: false, error: "operation-failed" };
    }
  });
}

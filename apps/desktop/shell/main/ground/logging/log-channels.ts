/*
 * Answers two requests from pages: opening the log folder, and writing an entry to the process
 * log, marked as coming from the renderer.
 */
import type { SystemOpener } from "@tessary/desktop-host";
import { recordOf } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../channels/desktop-channels";
import { getLogsDir } from "./logs-dir";
import type { Logger } from "./process-logger";

const VALID_LEVELS = ["debug", "info", "warn", "error", "fatal"] as const;

export function registerLogIpc(channels: DesktopChannels, log: Logger, system: SystemOpener): void {
  const pageLog = log.child({ source: "renderer" });

  channels.answer("log:open-dir", () => system.openPath(getLogsDir()));
  channels.answer("log:write", (entry) => {
    const { level, message, meta } = recordOf(entry) ?? {};
    // The level picks the method called below, so an unlisted one becomes info.
    const known = VALID_LEVELS.find((candidate) => candidate === level) ?? "info";
    pageLog[known](recordOf(meta) ?? {}, String(message));
  });
}

/*
 * Connects the pages' version and update requests to one Updates object, whose functions answer
 * them directly.
 */
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Updates } from "./updates";

export function registerUpdateIpc(channels: DesktopChannels, updates: Updates, version: string): void {
  channels.answer("app:get-version", () => version);
  channels.answer("update:check", updates.checkForUpdate);
  channels.answer("update:download", updates.download);
  channels.answer("update:install", updates.install);
}

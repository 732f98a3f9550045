import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface SettingMdChannelsNeeds {}

/** Accepting a proposed setting document. */
export function registerSettingMdIpc(_channels: DesktopChannels, _needs: SettingMdChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

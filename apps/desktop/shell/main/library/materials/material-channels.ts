import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface MaterialChannelsNeeds {}

/** Reference materials. */
export function registerMaterialIpc(_channels: DesktopChannels, _needs: MaterialChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface WorldChannelsNeeds {}

/** What the world page shows. */
export function registerWorldIpc(_channels: DesktopChannels, _needs: WorldChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface CraftChannelsNeeds {}

/** Craft cards. */
export function registerCraftIpc(_channels: DesktopChannels, _needs: CraftChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

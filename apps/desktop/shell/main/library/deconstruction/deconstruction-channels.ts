import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface DeconChannelsNeeds {}

/** Taking reference novels apart. */
export function registerDeconIpc(_channels: DesktopChannels, _needs: DeconChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

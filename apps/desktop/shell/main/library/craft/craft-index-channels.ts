import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface TessaryCraftChannelsNeeds {}

/** The index of craft knowledge. */
export function registerTessaryCraftIpc(_channels: DesktopChannels, _needs: TessaryCraftChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

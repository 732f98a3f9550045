import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface TessaryChainChannelsNeeds {}

/** Writing, resuming and reading back chapters. */
export function registerTessaryChainIpc(_channels: DesktopChannels, _needs: TessaryChainChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

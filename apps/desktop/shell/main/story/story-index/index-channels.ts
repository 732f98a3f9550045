import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface TessaryIndexChannelsNeeds {}

/** The state of the story's index, and its renewal. */
export function registerTessaryIndexIpc(_channels: DesktopChannels, _needs: TessaryIndexChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

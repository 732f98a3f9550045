import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface ResearchConfigChannelsNeeds {}

/** The settings of research. */
export function registerResearchConfigIpc(_channels: DesktopChannels, _needs: ResearchConfigChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

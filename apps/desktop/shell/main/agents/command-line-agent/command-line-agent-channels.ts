import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface CommandLineAgentChannelsNeeds {}

/** The command-line agent, for the settings pages. */
export function registerCommandLineAgentIpc(_channels: DesktopChannels, _needs: CommandLineAgentChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

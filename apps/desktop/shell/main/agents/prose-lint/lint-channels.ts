import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface LintChannelsNeeds {}

/** Scanning the manuscript and mending it. */
export function registerLintIpc(_channels: DesktopChannels, _needs: LintChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

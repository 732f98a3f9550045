import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface AuthorProfileChannelsNeeds {}

/** Accepting a note on the author. */
export function registerAuthorProfileIpc(_channels: DesktopChannels, _needs: AuthorProfileChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

import type { DesktopChannels } from "../../ground/channels/desktop-channels";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first channel
export interface InboxAttachmentChannelsNeeds {}

/** Documents and pictures that come with a message. */
export function registerInboxAttachmentIpc(_channels: DesktopChannels, _needs: InboxAttachmentChannelsNeeds): void {
  // Until the first channel is answered here, each refuses by its name.
}

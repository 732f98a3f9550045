import { createDesktopChannels } from "../../apps/desktop/shell/main/ground/channels/desktop-channels";
import { createMessageHandlers } from "../../packages/desktop-host/src/messages/message-handlers";

/** A few channels without the rest of the application: a test registers them, and asks them as a page does. */
export function createAnsweredChannels() {
  const handlers = createMessageHandlers();
  return {
    channels: createDesktopChannels({ ...handlers, push: () => undefined }),
    ask: (channel: string, ...args: unknown[]) => handlers.request(channel, args),
  };
}

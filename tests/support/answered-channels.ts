import { createDesktopChannels } from "../../apps/desktop/shell/main/ground/channels/desktop-channels";
import { EncodedReply } from "../../packages/desktop-host/src/messages/encoded-reply";
import { createMessageHandlers } from "../../packages/desktop-host/src/messages/message-handlers";

/** A few channels without the rest of the application: a test registers them, and asks them as a page does. */
export function createAnsweredChannels() {
  const handlers = createMessageHandlers();
  return {
    channels: createDesktopChannels({ ...handlers, push: () => undefined }),
    async ask(channel: string, ...args: unknown[]) {
      const reply = await handlers.request(channel, args);
      return reply instanceof EncodedReply ? reply.decode() : reply;
    },
  };
}

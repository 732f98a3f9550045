import type { AppWindow, EncodedReply, Messages, Stop } from "@tessary/desktop-host";
import type {
  OneWayArguments,
  OneWayChannel,
  PushChannel,
  PushPayload,
  RequestArguments,
  RequestChannel,
  RequestReply,
} from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { z } from "zod";

type Reply<Channel extends RequestChannel> = RequestReply<Channel> | EncodedReply;

/**
 * The main process's end of the desktop API. The types say what our own pages send; a handler still checks every
 * argument that reaches a file, the database or the network.
 */
export interface DesktopChannels {
  /**
   * A channel has one handler. What it throws rejects the page's promise with the same message. A long reply can come
   * encoded from another thread.
   */
  answer<Channel extends RequestChannel>(
    channel: Channel,
    handler: (...args: RequestArguments<Channel>) => Reply<Channel> | Promise<Reply<Channel>>,
  ): Stop;
  listen<Channel extends OneWayChannel>(
    channel: Channel,
    listener: (from: AppWindow, ...args: OneWayArguments<Channel>) => void,
  ): Stop;
  /** To the pages of all windows; dropped when there is none. */
  push<Channel extends PushChannel>(channel: Channel, payload?: PushPayload<Channel>): void;
}

/** The platform's messages, held to the channels and records of the desktop API. */
export function createDesktopChannels(messages: Messages): DesktopChannels {
  const channels = messages as DesktopChannels;
  return {
    ...channels,
    answer: (channel, handler) =>
      channels.answer(channel, async (...args) => {
        try {
          return await handler(...args);
        } catch (error) {
          throw error instanceof z.ZodError ? new Error(errorMessage(error)) : error;
        }
      }),
  };
}

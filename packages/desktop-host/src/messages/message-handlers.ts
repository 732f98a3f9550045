import type { AppWindow, Messages } from "../platform";

/** Who answers what. It outlives every window: a new one talks to the same handlers. */
export interface MessageHandlers extends Omit<Messages, "push"> {
  request(channel: string, args: unknown[]): Promise<unknown>;
  hear(from: AppWindow, channel: string, args: unknown[]): void;
}

export function createMessageHandlers(): MessageHandlers {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const listeners = new Map<string, Set<(from: AppWindow, ...args: unknown[]) => void>>();
  return {
    answer(channel, handler) {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler`);
      handlers.set(channel, handler);
      return () => handlers.delete(channel);
    },
    listen(channel, listener) {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      return () => all.delete(listener);
    },
    async request(channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers the channel "${channel}"`);
      return handler(...args);
    },
    hear(from, channel, args) {
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(from, ...args);
    },
  };
}

/*
 * Keeps a set of listeners for each event name and calls them synchronously, with no store beyond
 * the closure. The function that `on` returns is the way to stop a listener.
 */
import type { Stop } from "./platform";

type Listeners<Events> = { [Event in keyof Events]?: Set<Events[Event]> };

export interface EventListeners<Events extends { [Event in keyof Events]: (...args: never[]) => void }> {
  on<Event extends keyof Events>(event: Event, listener: Events[Event]): Stop;
  emit<Event extends keyof Events>(event: Event, ...args: Parameters<Events[Event]>): void;
}

export function createEventListeners<
  Events extends { [Event in keyof Events]: (...args: never[]) => void },
>(): EventListeners<Events> {
  const listeners: Listeners<Events> = {};
  return {
    on(event, listener) {
      // Each call counts by itself, so that stopping one never silences another with the same function.
      const heard = ((...args: never[]) => listener(...args)) as typeof listener;
      const all = listeners[event] ?? new Set();
      listeners[event] = all.add(heard);
      return () => all.delete(heard);
    },
    emit(event, ...args) {
      // Goes through a copy, so a listener added during the emit waits for the next one, and one
      // stopped during it is still called this time.
      for (const listener of [...(listeners[event] ?? [])]) listener(...(args as never[]));
    },
  };
}

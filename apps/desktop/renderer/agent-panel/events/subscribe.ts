import type { AppStore } from "../../store/app-store";
import { hear } from "../../store/desktop-requests";
import { handleAgentStreamEvent } from "./apply-event";

declare global {
  /** Outlives a second load of this code in the same page, which would hear everything twice. */
  var __agentEventsUnsubscribe: (() => void) | null | undefined;
}

const subscribedStores = new WeakSet<AppStore>();

/** Once a store, before the author's first message. */
export function initAgentEvents(store: AppStore): void {
  if (subscribedStores.has(store)) return;
  subscribedStores.add(store);
  globalThis.__agentEventsUnsubscribe?.();
  globalThis.__agentEventsUnsubscribe = hear(store.desktop.onAgentStreamEvent, (event) =>
    handleAgentStreamEvent(store, event),
  );
}

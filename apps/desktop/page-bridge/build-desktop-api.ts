import type { PageWire } from "@tessary/desktop-host/page-wire";
import { type BrimelDesktop, desktopMembers, type Member, WORLD_CHANGED_CHANNEL } from "@tessary/shared-contracts";

/** Runs in the window ahead of every page. Holds no logic of its own: what a channel takes is its handler's affair. */
export default function buildDesktopApi(wire: PageWire): BrimelDesktop {
  const members = Object.entries(desktopMembers).map(([name, member]) => [name, offer(wire, member)]);
  return Object.freeze({
    ...Object.fromEntries(members),
    ...worldSubscription(wire),
    platform: wire.platform,
    getLocale: () => navigator.language,
    pathForFile: (file: File) => wire.pathForFile(file),
  });
}

function offer(wire: PageWire, { kind, channel }: Member) {
  switch (kind) {
    case "request":
      return (...args: unknown[]) => wire.request(channel, args);
    case "message":
      return (...args: unknown[]) => wire.send(channel, args);
    case "push":
      return (callback: Listener) => subscribe(wire, channel, callback);
  }
}

type Listener = (...payload: unknown[]) => void;

/** A push without a payload calls back without an argument. */
const subscribe = (wire: PageWire, channel: string, callback: Listener) =>
  wire.on(channel, (payload) => (payload === undefined ? callback() : callback(payload)));

/** Unlike the other pushes, world changes reach a callback once, however often it was subscribed. */
function worldSubscription(wire: PageWire) {
  const worldChangedListeners = new Map<Listener, () => void>();

  const offWorldChanged = (callback: Listener) => {
    worldChangedListeners.get(callback)?.();
    worldChangedListeners.delete(callback);
  };

  const onWorldChanged = (callback: Listener) => {
    offWorldChanged(callback);
    const stop = subscribe(wire, WORLD_CHANGED_CHANNEL, callback);
    worldChangedListeners.set(callback, stop);
    return () => {
      if (worldChangedListeners.get(callback) === stop) offWorldChanged(callback);
    };
  };

  return { onWorldChanged, offWorldChanged };
}

/*
 * Checks how the page's API maps its members to channels, using a wire held in memory.
 * `pageWithWire` returns the API with the far end of that wire: `sent` collects the messages, and
 * `push` calls the listeners of one channel. A request resolves to its own channel and arguments,
 * so a test can read the routing from the result.
 */
import type { PageWire } from "@tessary/desktop-host/page-wire";
import { desktopMembers, MATERIAL_CHANGED_CHANNEL, WORLD_CHANGED_CHANNEL } from "@tessary/shared-contracts";
import { expect, test, vi } from "vitest";
import buildDesktopApi from "./build-desktop-api";

function pageWithWire() {
  // Holds a new object for each subscription, so the same listener can be in it twice and each
  // entry is removed separately.
  const listeners = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  const sent: unknown[][] = [];
  const wire: PageWire = {
    request: async (channel, args) => {
      if (channel === "project:read-file") throw new Error("Path outside allowed scope: /etc");
      return [channel, ...args];
    },
    send(channel, args) {
      sent.push([channel, ...args]);
    },
    on(channel, listener) {
      const entry = { channel, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    pathForFile: () => "/home/lin/图.png",
    platform: "linux",
  };
  const push = (channel: string, payload?: unknown) => {
    // Loops over a copy, so a subscription made during a push is not called by that same push.
    for (const entry of [...listeners]) if (entry.channel === channel) entry.listener(payload);
  };
  return { api: buildDesktopApi(wire), push, sent };
}

test("the page gets every member of the table and the four that need no channel of their own", () => {
  const { api } = pageWithWire();
  // `onWorldChanged` is not among the four: it is in the table, and its special form replaces the
  // plain one.
  expect(Object.keys(api).sort()).toEqual(
    [...Object.keys(desktopMembers), "offWorldChanged", "platform", "getLocale", "pathForFile"].sort(),
  );
  expect(Object.isFrozen(api)).toBe(true);

  // Two members sharing a channel would make the set smaller than the list.
  const channels = Object.values(desktopMembers).map((member) => member.channel);
  expect(new Set(channels).size).toBe(channels.length);
});

test("arguments reach the channel in order, and a failing handler rejects with its message", async () => {
  const { api, sent } = pageWithWire();
  expect(await api.gitCreateNode("/novel", "第一稿")).toEqual(["git:create-node", "/novel", "第一稿"]);
  await expect(api.readFile("/etc/passwd")).rejects.toThrow("Path outside allowed scope: /etc");
  expect(api.openExternal("https://example.org")).toBeUndefined();
  expect(sent).toEqual([["shell:open-external", "https://example.org"]]);
});

test("a callback subscribed twice hears each push twice, and each unsubscribe function takes back one", () => {
  const { api, push } = pageWithWire();
  const callback = vi.fn();
  const stopFirst = api.onMaterialChanged(callback);
  api.onMaterialChanged(callback);
  push(MATERIAL_CHANGED_CHANNEL, { id: 1 });
  expect(callback.mock.calls).toEqual([[{ id: 1 }], [{ id: 1 }]]);

  // The second press of the same function must not take away the other subscription.
  stopFirst();
  stopFirst();
  push(MATERIAL_CHANGED_CHANNEL, { id: 2 });
  // Two calls from the first push and one from the second.
  expect(callback).toHaveBeenCalledTimes(3);
});

test("the request to close arrives without an argument", () => {
  const { api, push } = pageWithWire();
  const callback = vi.fn();
  api.onBeforeClose(callback);
  push("app:before-close");
  // One call with no arguments at all, which differs from one call with undefined.
  expect(callback.mock.calls).toEqual([[]]);
});

test("world changes reach a callback once, and only its latest subscription can end it", () => {
  const { api, push } = pageWithWire();
  const callback = vi.fn();
  // Counts the calls that a single push causes, leaving out earlier ones.
  const hears = () => {
    callback.mockClear();
    push(WORLD_CHANGED_CHANNEL, {});
    return callback.mock.calls.length;
  };

  api.offWorldChanged(callback);
  const stopFirst = api.onWorldChanged(callback);
  const stopSecond = api.onWorldChanged(callback);
  expect(hears()).toBe(1);
  // The second subscription has replaced this one, so its stop function no longer has any effect.
  stopFirst();
  expect(hears()).toBe(1);
  stopSecond();
  expect(hears()).toBe(0);

  const stopThird = api.onWorldChanged(callback);
  api.offWorldChanged(callback);
  expect(hears()).toBe(0);
  api.onWorldChanged(callback);
  // Stale as well: the callback was taken off and subscribed anew since, and that newer
  // subscription has to survive.
  stopThird();
  expect(hears()).toBe(1);
});

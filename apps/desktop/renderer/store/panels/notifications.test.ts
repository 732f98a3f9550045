/*
 * Checks the unread count, the keys and the length limit of the notification list through a store
 * with an empty desktop.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { createAppStore } from "../app-store";

it("counts what has not been read, and adds a notice of the same key once", () => {
  const { getState } = createAppStore({} as BrimelDesktop);
  const push = (title: string, key?: string) => getState().pushNotification(title, "", "warning", key);
  push("一", "damaged:/书");
  push("二", "damaged:/书");
  push("三");
  // The second notice shares its key with the first and is dropped; the third has no key and goes
  // on top.
  expect(getState().notifications.map(({ title }) => title)).toEqual(["三", "一"]);
  expect(getState().unreadCount).toBe(2);

  getState().toggleNotificationPanel();
  expect(getState().unreadCount).toBe(0);
  push("四");
  expect(getState().unreadCount).toBe(1);
  getState().toggleNotificationPanel();
  expect(getState()).toMatchObject({ unreadCount: 1, notificationPanelOpen: false });

  for (let more = 0; more < 60; more++) push(`${more}`);
  // The 60 new notices push out the older ones, and all 50 that remain are unread.
  expect(getState()).toMatchObject({ unreadCount: 50, notifications: { length: 50 } });
});

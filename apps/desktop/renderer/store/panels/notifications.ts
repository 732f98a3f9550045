/*
 * Keeps the latest notifications for the panel, newest first, with a count of the unread ones. The
 * count is worked out from the list whenever a notice is added, and the other actions set it to
 * zero as they mark or empty the list. Nothing here is written to storage.
 */
import type { CreateSlice } from "../create-slice";
import { randomLetters } from "../random-letters";

export interface Notification {
  id: string;
  /** A notice whose key is in the list already is not added again. */
  key?: string;
  title: string;
  body: string;
  icon: string;
  /** Milliseconds since the epoch. */
  timestamp: number;
  read: boolean;
}

export interface NotificationSlice {
  /** Newest first. */
  notifications: Notification[];
  unreadCount: number;
  notificationPanelOpen: boolean;
  pushNotification(title: string, body: string, icon: string, key?: string): void;
  toggleNotificationPanel(): void;
  markAllRead(): void;
  clearNotifications(): void;
}

const MAX_NOTIFICATIONS = 50;

export const createNotificationSlice: CreateSlice<NotificationSlice> = (set, get) => ({
  notifications: [],
  unreadCount: 0,
  notificationPanelOpen: false,

  pushNotification(title, body, icon, key) {
    const earlier = get().notifications;
    // The first notice of a key wins, even once it is read. The key is free again when its notice
    // has been cleared or pushed out by newer ones.
    if (key !== undefined && earlier.some((notification) => notification.key === key)) return;
    const timestamp = Date.now();
    const id = `n-${timestamp}-${randomLetters(4)}`;
    const added: Notification = { id, ...(key !== undefined && { key }), title, body, icon, timestamp, read: false };
    // Cut before counting, so an unread notice that falls off the end no longer counts.
    const notifications = [added, ...earlier].slice(0, MAX_NOTIFICATIONS);
    set({ notifications, unreadCount: notifications.filter(({ read }) => !read).length });
  },

  toggleNotificationPanel() {
    const notificationPanelOpen = !get().notificationPanelOpen;
    // Opening marks everything read, closing does not: a notice that arrives while the panel is
    // open stays unread until the next opening.
    if (notificationPanelOpen) get().markAllRead();
    set({ notificationPanelOpen });
  },

  markAllRead: () =>
    set(({ notifications }) => ({
      notifications: notifications.map((item) => ({ ...item, read: true })),
      unreadCount: 0,
    })),
  clearNotifications: () => set({ notifications: [], unreadCount: 0 }),
});

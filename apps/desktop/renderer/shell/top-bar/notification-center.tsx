/*
 * Shows the store's notifications in a popover behind a bell, with a badge for the unread count.
 * Whether the panel is open lives in the store and not in the component, because the View menu
 * toggles it too. Ages are worked out during rendering from one common moment, and notificationAge
 * picks the unit.
 */
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { Popover } from "../../kit/popover";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { formatMoment } from "../format-moment";
import styles from "./notification-center.module.css";

/**
 * Each unit is built from the one before: an hour is 3,600,000 ms and a day 86,400,000 ms.
 */
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** The bell with what has happened since the author last looked. */
export function NotificationCenter() {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  const isOpen = useAppStore((state) => state.notificationPanelOpen);
  // Counted apart from the list, so the badge can be gone while notifications are still listed.
  // Nine shows as 9, ten and more as 9+.
  const unread = useAppStore((state) => state.unreadCount);
  const notifications = useAppStore((state) => state.notifications);
  const { toggleNotificationPanel, clearNotifications } = useAppStore.getState();
  // No timer renewes the ages: they move on when the component next renders.
  const now = Date.now();

  return (
    <span className={styles.bell}>
      <Popover
        open={isOpen}
        onOpenChange={toggleNotificationPanel}
        trigger={<IconButton icon="notifications" label={t("notifications.title")} placement="left" />}
        align="end"
        className={styles.panel}
        title={t("notifications.title")}
        actions={
          notifications.length > 0 && (
            <Button quiet small onClick={clearNotifications}>
              {t("notifications.clearAll")}
            </Button>
          )
        }
      >
        {notifications.length === 0 ? (
          <p className={styles.empty}>{t("notifications.empty")}</p>
        ) : (
          <ul className={styles.list}>
            {notifications.map(({ id, icon, title, body, timestamp }) => (
              <li key={id}>
                <Icon name={(icon || "info") as IconName} />
                <b>{title}</b>
                <time>{notificationAge(timestamp, now, locale)}</time>
                {body && <p>{body}</p>}
              </li>
            ))}
          </ul>
        )}
      </Popover>
      {unread > 0 && (
        <Badge tone="author" className={styles.count}>
          {unread > 9 ? "9+" : unread}
        </Badge>
      )}
    </span>
  );
}

/** Both times in milliseconds since the epoch. */
export function notificationAge(timestamp: number, now: number, locale: string): string {
  // Negative if the timestamp lies ahead of now, which then also reads as "<1m".
  const age = now - timestamp;
  if (age < MINUTE_MS) return "<1m";
  // Rounded down, and each limit belongs to the next unit: 59,999 ms is "<1m", 60,000 ms is "1m",
  // 3,599,999 ms is "59m" and 90 minutes are "1h".
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m`;
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h`;
  // From exactly 24 hours on the date is shown, the one case in which the locale counts.
  return formatMoment(new Date(timestamp).toISOString(), locale, { dateStyle: "short" });
}

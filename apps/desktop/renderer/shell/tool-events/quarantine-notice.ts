/*
 * Turns two kinds of damage, to a project's document and to the database, into a lasting
 * notification and a toast. Both functions pick their texts from the event's fields and hand them
 * to `notify`, together with a key that marks repeats of the same news.
 */
import type { ToolEvent } from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, type Lookup, translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";

type QuarantineEvent = Extract<ToolEvent, { type: "project:quarantined" }>;

/** Tells the author, once a project, that its damaged document was set aside and where it lies. */
export function pushQuarantineNotification(
  store: Pick<AppStore, "getState">,
  { backupPath, reason, recovered }: QuarantineEvent,
  projectPath: string,
): void {
  const t = lookupOf(store);
  // With a backup the key ends in "BodyRecovered" or "BodyEmpty" and the text names the file.
  // Without one it gives the reason instead, and `recovered` plays no part.
  const body = backupPath
    ? t(`notifications.quarantineBody${recovered ? "Recovered" : "Empty"}`, { backup: backupPath })
    : t("notifications.quarantineBodyNoBackup", { reason });
  notify(store, { title: t("notifications.quarantineTitle"), body, key: `project-quarantine:${projectPath}` });
}

export function pushDatabaseNotification(
  store: Pick<AppStore, "getState">,
  { damagedFile }: Extract<ToolEvent, { type: "database:damaged" }>,
): void {
  const t = lookupOf(store);
  // A named file means that the database has been mended and the damaged one set aside. The state
  // is part of the key, so the two messages do not count as one.
  const state = damagedFile === undefined ? "Damaged" : "Mended";
  const body = t(`notifications.database${state}Body`, { file: damagedFile ?? "" });
  notify(store, { title: t(`notifications.database${state}Title`), body, key: `database ${state}` });
}

const lookupOf =
  ({ getState }: Pick<AppStore, "getState">): Lookup =>
  (key, values) =>
    translate(getState().resolvedLocale || FALLBACK_LOCALE, key, values);

function notify(
  { getState }: Pick<AppStore, "getState">,
  { title, body, key }: { title: string; body: string; key: string },
): void {
  // The body, with its path, goes into the notification only; the toast passes and carries just
  // the title.
  getState().pushNotification(title, body, "warning", key);
  useToastStore.getState().showToast(title, "warning");
}

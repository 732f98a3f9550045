import type { ToolEvent } from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";

type QuarantineEvent = Extract<ToolEvent, { type: "project:quarantined" }>;

/** Tells the author, once a project, that its damaged document was set aside and where it lies. */
export function pushQuarantineNotification(
  { getState }: Pick<AppStore, "getState">,
  { backupPath, reason, recovered }: QuarantineEvent,
  projectPath: string,
): void {
  const { resolvedLocale, pushNotification } = getState();
  const locale = resolvedLocale || FALLBACK_LOCALE;
  const body = backupPath
    ? translate(locale, `notifications.quarantineBody${recovered ? "Recovered" : "Empty"}`, { backup: backupPath })
    : translate(locale, "notifications.quarantineBodyNoBackup", { reason });
  const title = translate(locale, "notifications.quarantineTitle");
  pushNotification(title, body, "warning", `project-quarantine:${projectPath}`);
  useToastStore.getState().showToast(title, "warning");
}

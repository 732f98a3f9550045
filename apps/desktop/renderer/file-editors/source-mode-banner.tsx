/*
 * Draws a notice with a title and, where a reason is given, one text for "long" and another for
 * any other reason; without a reason the title stands alone.
 */
import { Notice } from "../kit/notice";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./file-editor.module.css";
import type { SourceModeReason } from "./needs-source-mode";

/** Says that the file stands here as it is stored, and why. */
export function SourceModeBanner({ reason }: { reason?: SourceModeReason }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <Notice icon="code" role="status" className={styles.banner}>
      <strong>{t("fileEditor.sourceModeTitle")}</strong>
      {reason && <span>{t(reason === "long" ? "fileEditor.sourceModeLong" : "fileEditor.sourceModeDesc")}</span>}
    </Notice>
  );
}

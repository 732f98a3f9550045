/*
 * Lays out a titled section with a close button above the children it is given. It keeps no state
 * of its own: what closing does is left to the caller through `onClose`.
 */
import type { ReactNode } from "react";
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./side-view.module.css";

interface SideViewProps {
  title: string;
  onClose: () => void;
  children: ReactNode;
}

/** What takes the chat's place for a while: history and settings. */
export function SideView({ title, onClose, children }: SideViewProps) {
  // Only the label of the close button is translated here; the title is shown as it comes, so the
  // caller has to word it.
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <section className={styles.view} aria-label={title}>
      <header>
        <h2>{title}</h2>
        <IconButton icon="close" label={t("fileEditor.close")} onClick={onClose} />
      </header>
      <div className={styles.body}>{children}</div>
    </section>
  );
}

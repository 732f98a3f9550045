import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./waiting-count.module.css";

/** How many scenes of a line wait for a chapter, in the corner of their stack. */
export function WaitingCount({ count }: { count: number }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <span className={styles.count} role="img" aria-label={t("structure.lane.pendingCount", { n: count })}>
      {count}
    </span>
  );
}

/*
 * Draws grey bars in one of two layouts, chosen by `variant`, inside a single status region whose
 * label tells screen readers that something is loading.
 */
import { Skeleton } from "../kit/skeleton";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./page-skeleton.module.css";

/**
 * The widths serve as React keys too, so a width may occur only once in its list: a second "70%"
 * would give two siblings the same key.
 */
const SIDEBAR_BARS = ["70%", "85%", "60%", "90%", "50%", "75%"];
const TEXT_BARS = ["100%", "90%", "95%"];

/** Holds the place of a page or side panel until it has been fetched. */
export function PageSkeleton({ variant = "page" }: { variant?: "page" | "sidebar" }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <div
      className={styles.waiting}
      data-variant={variant}
      role="status"
      aria-busy="true"
      aria-label={t("workspace.loading")}
    >
      {variant === "sidebar" ? (
        SIDEBAR_BARS.map((width) => <Skeleton key={width} width={width} height="0.75rem" />)
      ) : (
        <>
          <Skeleton width="30%" height="1.2rem" />
          {TEXT_BARS.map((width) => (
            <Skeleton key={width} width={width} height="0.8rem" />
          ))}
          <Skeleton height="8rem" borderRadius="0.5rem" />
        </>
      )}
    </div>
  );
}

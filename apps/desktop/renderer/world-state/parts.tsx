/*
 * Supplies what surrounds or replaces the world state's content: the way back, failures, loading
 * and blank pages. Everything is drawn from props alone. Both failure views take the same props,
 * and the caller chooses between them by whether older data are still on screen.
 */
import type { ReactNode } from "react";
import { Button } from "../kit/button";
import { Icon, type IconName } from "../kit/icon";
import { Notice } from "../kit/notice";
import { SkeletonLines } from "../kit/skeleton";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";
import styles from "./parts.module.css";

interface WorldCrumbsProps {
  current: string;
  onBack: () => void;
  t: Lookup;
}

/**
 * Both buttons call the same `onBack`, so the first crumb and the last button lead to the same
 * place.
 */
export const WorldCrumbs = ({ current, onBack, t }: WorldCrumbsProps) => (
  <nav className={styles.crumbs}>
    <button type="button" onClick={onBack}>
      {t("worldState.crumbsWorld")}
    </button>
    <span aria-hidden="true">›</span>
    <span title={current}>{current}</span>
    <button type="button" onClick={onBack}>
      {t("worldState.backToOverview")}
    </button>
  </nav>
);

interface FailureProps {
  /**
   * Passed through `errorText` before it is shown, so it need not be a sentence for the reader.
   */
  error: string;
  onRetry: () => void;
  t: Lookup;
}

/** Above data that are still shown: they may be out of date. */
export const WorldErrorStrip = ({ error, onRetry, t }: FailureProps) => (
  <Notice tone="danger" role="alert" actions={<Retry onRetry={onRetry} t={t} />}>
    {errorText(error, t)}
  </Notice>
);

/**
 * Takes the place of the content when there are no data to show. `WorldBlank` and `Retry` are
 * constants defined further down, which works because they are read only when this is drawn.
 */
export const WorldFailure = ({ error, onRetry, t }: FailureProps) => (
  <WorldBlank icon="cloud_off" title={t("worldState.errorTitle")} role="alert">
    <p>{errorText(error, t)}</p>
    <Retry onRetry={onRetry} t={t} />
  </WorldBlank>
);

const Retry = ({ onRetry, t }: Omit<FailureProps, "error">) => (
  <Button small onClick={onRetry}>
    {t("worldState.retry")}
  </Button>
);

export const WorldLoading = ({ widths, t }: { widths: readonly string[]; t: Lookup }) => (
  <SkeletonLines className={styles.loading} widths={widths} label={t("worldState.loading")} />
);

interface WorldBlankProps {
  icon?: IconName;
  title: string;
  /**
   * Set for failures, so that screen readers announce them; an ordinary blank page leaves it out.
   */
  role?: "alert";
  children?: ReactNode;
}

/** There is nothing to list, and why. */
export const WorldBlank = ({ icon, title, role, children }: WorldBlankProps) => (
  <div className={styles.blank} role={role}>
    {icon && <Icon name={icon} />}
    <h3>{title}</h3>
    {children}
  </div>
);

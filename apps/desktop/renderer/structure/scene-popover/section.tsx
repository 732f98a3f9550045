import type { ReactNode } from "react";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./form.module.css";

type Badge = "mech" | "author" | "ai";

interface SectionProps {
  /** Its texts are `structure.drawer.<name>Section` and `…SectionHint`. */
  name: string;
  /** Who decides about what stands here. */
  badges?: readonly Badge[];
  children: ReactNode;
}

const NO_BADGES: readonly Badge[] = [];

export function Section({ name, badges = NO_BADGES, children }: SectionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const title = t(`structure.drawer.${name}Section`);
  return (
    <section className={styles.section} aria-label={title} data-section={name} data-zone={badges[0]}>
      <header>
        <h3>{title}</h3>
        {badges.map((badge) => (
          <ZoneBadge
            key={badge}
            label={t(`structure.drawer.${badge}Badge`)}
            tip={t(`structure.drawer.${badge}BadgeTip`)}
          />
        ))}
      </header>
      <p className={styles.hint}>{t(`structure.drawer.${name}SectionHint`)}</p>
      {children}
    </section>
  );
}

/** Takes the focus, so that its explanation can be read without a pointer. */
function ZoneBadge({ label, tip }: { label: string; tip: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the focus shows the explanation
    <span className={styles.zone} tabIndex={0} aria-description={tip}>
      {label}
      <span className={styles.tip} aria-hidden="true">
        {tip}
      </span>
    </span>
  );
}

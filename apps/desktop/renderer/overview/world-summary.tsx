/*
 * Sums up the world in at most three labelled lines: the era, the first two rules and the first
 * three locations. A line without text is dropped.
 */
import type { Lookup } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import styles from "./overview.module.css";
import type { WorldFacts } from "./summarize-world";

export function WorldSummary({ t, world: { era, rules, locations } }: { t: Lookup; world: WorldFacts }) {
  // Before the document has been read, an empty world proves nothing, so the words for a missing
  // setting wait for this.
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  const lines = [
    { label: t("overview.era"), text: era },
    { label: t("overview.rules"), text: rules.slice(0, 2).join(t("common.listSeparator")) },
    { label: t("overview.coreLocations"), text: locations.slice(0, 3).join(t("common.listSeparator")) },
  ].filter(({ text }) => text);
  return (
    <section>
      <h2>{t("overview.worldSummary")}</h2>
      {lines.length > 0 ? (
        <ul className={styles.rules}>
          {lines.map(({ label, text }) => (
            <li key={label}>{t("common.labelled", { label, text })}</li>
          ))}
        </ul>
      ) : (
        isRead && <p className={styles.faint}>{t("overview.noWorldSetting")}</p>
      )}
    </section>
  );
}

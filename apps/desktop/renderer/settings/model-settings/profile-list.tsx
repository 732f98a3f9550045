/*
 * Lists the stored providers as rows under a header with an add button, and reports a press on a
 * row through its callbacks. It holds no state: the row marked current is the one whose id equals
 * `currentId`, so an undefined id marks none.
 */
import { CodexRow } from "../../kit/codex";
import { IconButton } from "../../kit/icon-button";
import type { Lookup } from "../../locales/translate";
import type { ProviderKey } from "./key-draft";
import styles from "./model-page.module.css";

interface ProfileListProps {
  keys: readonly ProviderKey[];
  /** The one in the editor. */
  currentId: string | undefined;
  onSelect: (key: ProviderKey) => void;
  onAdd: () => void;
  t: Lookup;
}

export function ProfileList({ keys, currentId, onSelect, onAdd, t }: ProfileListProps) {
  return (
    <section className={styles.profiles} aria-label={t("settings.modelList")}>
      <header>
        {t("settings.modelList")}
        <IconButton icon="add" label={t("settings.addModel")} onClick={onAdd} />
      </header>
      {keys.map((key) => {
        const enabled = key.models.filter((model) => model.enabled);
        // The row names three aliases at most, while the badge counts all enabled models: with
        // five enabled it shows 5. With none enabled the joined text is empty and the placeholder
        // takes its place.
        const first = enabled.slice(0, 3).map(({ alias }) => alias);
        return (
          <CodexRow
            key={key.id}
            name={key.name}
            badges={enabled.length}
            summary={first.join(", ") || t("settings.modelSelectPlaceholder")}
            current={key.id === currentId}
            aria-pressed={key.id === currentId}
            onClick={() => onSelect(key)}
          />
        );
      })}
    </section>
  );
}

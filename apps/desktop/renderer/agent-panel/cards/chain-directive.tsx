import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./card.module.css";
import type { ChainDirective } from "./chain-directive-json";
import { Collapsible } from "./collapsible";

/** What a child agent hands on to the chapter run; the author need not read it. */
export function ChainDirectiveCard({ payload }: { payload: ChainDirective }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const header = (
    <>
      <Icon name="data_object" small />
      <span className={styles.name}>{t("agent.chainDirectiveTitle", { count: payload.itemCount })}</span>
    </>
  );
  return (
    <Collapsible header={header} className={styles.card}>
      <pre className={styles.code}>{payload.raw}</pre>
    </Collapsible>
  );
}

import { EmptyState } from "../kit/empty-state";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";

/** Holds the place of a page that this version does not have yet. */
export function ComingPage({ nameKey }: { nameKey: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return <EmptyState title={t(nameKey)} text={t("agent.comingSoon")} />;
}

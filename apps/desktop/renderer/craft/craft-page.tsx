import { useEffect, useMemo } from "react";
import { FilterChip } from "../kit/chip";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { Tabs } from "../kit/tabs";
import { useI18n } from "../locales/use-i18n";
import { materialLabel } from "../materials/material-label";
import { useAppStore } from "../store/use-app-store";
import { useBatchDistill } from "./batch-distill";
import { CraftCardDetail } from "./card-detail/card-detail";
import { CraftCardRow } from "./card-row";
import styles from "./craft-page.module.css";
import { craftStats, filterCraftCards } from "./craft-view";
import { CraftMergeReviewView } from "./merge-review";
import { CraftQueueView } from "./queue-view";
import { RowsOnDemand } from "./rows-on-demand";
import { RunningStrip } from "./running-strip";
import { CraftTermsView } from "./terms-view";

export const CRAFT_TABS = [
  { id: "queue", labelKey: "craft.tabs.queue" },
  { id: "all", labelKey: "craft.tabs.all" },
  { id: "rejected", labelKey: "craft.tabs.rejected" },
  { id: "terms", labelKey: "craft.tabs.terms" },
] as const;

/** Where the author judges what was distilled from reference materials. */
export function CraftPage() {
  const cardId = useAppStore((state) => state.craftCardDetailId);
  const reviewId = useAppStore((state) => state.craftActiveReviewId);
  const batch = useBatchDistill();
  useEffect(() => {
    const state = useAppStore.getState();
    void state.loadCraftCards();
    void state.loadCraftTerms();
    void state.loadCraftMergeReviews();
    void state.loadCraftDistillLedgers();
    void state.loadCraftMaterialNames();
  }, []);
  if (cardId !== null) return <CraftCardDetail key={cardId} cardId={cardId} />;
  if (reviewId !== null) return <CraftMergeReviewView key={reviewId} reviewId={reviewId} />;
  return <CraftDesk batch={batch} />;
}

function CraftDesk({ batch }: { batch: ReturnType<typeof useBatchDistill> }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const tab = useAppStore((state) => state.craftTab);
  const materialNames = useAppStore((state) => state.craftMaterialNames);
  const progress = useAppStore((state) => state.craftDistillProgress);
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  const { setCraftTab } = useAppStore.getState();

  function refresh() {
    const state = useAppStore.getState();
    void state.loadCraftCards(true);
    void state.loadCraftTerms(true);
    void state.loadCraftMergeReviews(true);
    void state.loadCraftDistillLedgers(true);
    void batch.reload();
  }
  return (
    <div className={styles.desk}>
      <h1>{t("craft.title")}</h1>
      <Tabs
        value={tab}
        onValueChange={setCraftTab}
        items={CRAFT_TABS.map(({ id, labelKey }) => ({ value: id, label: t(labelKey) }))}
        aria-label={t("craft.title")}
        className={styles.tabs}
        panelClassName={styles.body}
      >
        <Stats />
        <RunningStrip progress={progress} ledgers={ledgers} materialNames={materialNames} t={t} />
        <ActiveFilters />
        {tab === "queue" && <Queue batch={batch} />}
        {(tab === "all" || tab === "rejected") && <CardList key={tab} isRejected={tab === "rejected"} />}
        {tab === "terms" && <CraftTermsView />}
      </Tabs>
      <IconButton
        icon="refresh"
        label={t("craft.action.refresh")}
        placement="top"
        className={styles.refresh}
        onClick={refresh}
      />
    </div>
  );
}

const STATS = ["pending", "verified", "rejected", "pendingTerms", "dispute"] as const;

function Stats() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const cards = useAppStore((state) => state.craftCards);
  const terms = useAppStore((state) => state.craftTerms);
  const stats = useMemo(() => craftStats(cards, terms), [cards, terms]);
  return (
    <p className={styles.stats}>
      {STATS.map((name) => (
        <span key={name} data-waits={(name === "pending" && stats.pending > 0) || undefined}>
          {t(`craft.stats.${name}`, { count: stats[name] })}
        </span>
      ))}
    </p>
  );
}

function ActiveFilters() {
  const tags = useAppStore((state) => state.craftTagFilter);
  const materialId = useAppStore((state) => state.craftMaterialFilter);
  const materialNames = useAppStore((state) => state.craftMaterialNames);
  const { clearCraftFilters, toggleCraftTagFilter } = useAppStore.getState();
  if (materialId === null && tags.length === 0) return null;
  return (
    <div className={styles.chips}>
      {materialId !== null && (
        <FilterChip pressed onPress={clearCraftFilters}>
          {`${materialLabel(materialNames, materialId)} ×`}
        </FilterChip>
      )}
      {tags.map((tag) => (
        <FilterChip key={tag} pressed onPress={() => toggleCraftTagFilter(tag)}>
          {`#${tag} ×`}
        </FilterChip>
      ))}
    </div>
  );
}

const openCard = (cardId: string) => void useAppStore.getState().loadCraftCard(cardId, false);

function Queue({ batch }: { batch: ReturnType<typeof useBatchDistill> }) {
  const { openCraftMergeReview, toggleCraftTagFilter } = useAppStore.getState();
  return (
    <CraftQueueView
      cards={useAppStore((state) => state.craftCards)}
      mergeReviews={useAppStore((state) => state.craftMergeReviews)}
      terms={useAppStore((state) => state.craftTerms)}
      materialNames={useAppStore((state) => state.craftMaterialNames)}
      progress={useAppStore((state) => state.craftDistillProgress)}
      tagFilter={useAppStore((state) => state.craftTagFilter)}
      materialFilter={useAppStore((state) => state.craftMaterialFilter)}
      onOpenCard={openCard}
      onOpenReview={openCraftMergeReview}
      onToggleTag={toggleCraftTagFilter}
      batchTargets={batch.targets}
      batchBusy={batch.isBusy}
      onBatchDistill={() => void batch.run()}
    />
  );
}

function CardList({ isRejected }: { isRejected: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const cards = useAppStore((state) => state.craftCards);
  const terms = useAppStore((state) => state.craftTerms);
  const tags = useAppStore((state) => state.craftTagFilter);
  const materialId = useAppStore((state) => state.craftMaterialFilter);
  const isLoading = useAppStore((state) => state.craftCardsLoading);
  const error = useAppStore((state) => state.craftCardsError);
  const rows = useMemo(
    () =>
      filterCraftCards(cards, {
        tags,
        materialId: materialId ?? undefined,
        status: isRejected ? "rejected" : undefined,
      }),
    [cards, tags, materialId, isRejected],
  );
  const row = { terms, tagFilter: tags, onOpen: openCard, onToggleTag: useAppStore.getState().toggleCraftTagFilter };
  const isEmpty = rows.length === 0;
  return (
    <>
      {error !== null && (
        <Notice tone="danger" role="alert">
          {t("craft.list.error", { message: error })}
        </Notice>
      )}
      {isEmpty && isLoading && <p className={styles.status}>{t("craft.list.loading")}</p>}
      {isEmpty && !isLoading && error === null && (
        <EmptyState title={t(isRejected ? "craft.rejected.empty" : "craft.list.empty")} />
      )}
      <RowsOnDemand
        rows={rows.map((card) => ({ key: card.cardId, view: () => <CraftCardRow card={card} {...row} /> }))}
      />
    </>
  );
}

/*
 * Lays out the craft page and decides which view fills it. An open card comes first, then an open
 * merge review, and otherwise the desk with its tabs, counts and filters. Nearly all data sits in
 * the app store, where the views read it by selector; the batch run and the list's place are held
 * by `CraftPage`, so they outlast the desk when a card or review takes its place.
 */
import { type ReactNode, type RefObject, useEffect, useMemo, useRef } from "react";
import { FilterChip } from "../kit/chip";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { scrollerOf } from "../kit/scroller-of";
import { TabbedPage } from "../kit/tabbed-page";
import { WindowedRows } from "../kit/windowed-rows";
import { useI18n } from "../locales/use-i18n";
import { materialLabel } from "../material-library/material-label";
import { useAppStore } from "../store/use-app-store";
import { useBatchDistill } from "./batch-distill";
import { CraftCardDetail } from "./card-detail/card-detail";
import { CraftCardRow } from "./card-row";
import styles from "./craft-page.module.css";
import { craftStats, filterCraftCards } from "./craft-view";
import { CraftMergeReviewView } from "./merge-review";
import { CraftQueueView } from "./queue-view";
import { RunningStrip } from "./running-strip";
import { CraftTermsView } from "./terms-view";

/**
 * The ids are the values of `craftTab` that `CraftDesk` tests for; a new tab needs an entry here,
 * a branch there and a text for its key.
 */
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
  // Called before the early returns, like every hook here: React needs the same hooks in the same
  // order whether a card, a review or the desk is shown.
  const batch = useBatchDistill();
  // Reads the actions from a snapshot, so the effect depends on nothing and runs when the page
  // mounts, not each time the author comes back from a card. The loads start side by side and none
  // waits for another.
  useEffect(() => {
    const state = useAppStore.getState();
    void state.loadCraftCards();
    void state.loadCraftTerms();
    void state.loadCraftMergeReviews();
    void state.loadCraftDistillLedgers();
    void state.loadMaterialNames();
  }, []);
  // A ref and not state, since noting a new place should not render the page. It has to live here:
  // the desk is unmounted while a card is open and would lose it.
  const listPlace = useRef(0);
  // The key makes React build a new wrapper when one card leads straight to another. With the same
  // wrapper kept, `showTop` would not be called again and the second card would open at the first
  // one's scroll position.
  if (cardId !== null) {
    return (
      <FromItsTop key={cardId}>
        <CraftCardDetail cardId={cardId} />
      </FromItsTop>
    );
  }
  // Reached only with no card open, so a card opened from within a review covers it, and the
  // review shows again once `cardId` is null.
  if (reviewId !== null) {
    return (
      <FromItsTop key={reviewId}>
        <CraftMergeReviewView reviewId={reviewId} />
      </FromItsTop>
    );
  }
  return <CraftDesk batch={batch} listPlace={listPlace} />;
}

/** Wherever the list was that it takes the place of. */
const FromItsTop = ({ children }: { children: ReactNode }) => <div ref={showTop}>{children}</div>;

/**
 * Has to stay one function outside the component. React calls a ref anew whenever its function
 * changes, so an inline one would throw the author back to the top at every render. On unmount it
 * is called with null, which the test lets pass.
 */
const showTop = (view: HTMLElement | null) => {
  if (view) scrollerOf(view)?.scrollTo(0, 0);
};

interface CraftDeskProps {
  batch: ReturnType<typeof useBatchDistill>;
  /** The list comes back as the author left it for a card. */
  listPlace: RefObject<number>;
}

function CraftDesk({ batch, listPlace }: CraftDeskProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const tab = useAppStore((state) => state.craftTab);
  const materialNames = useAppStore((state) => state.materialNames);
  const progress = useAppStore((state) => state.craftDistillProgress);
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  // Taken without a subscription: the desk needs the action, not a render when other state
  // changes.
  const { setCraftTab } = useAppStore.getState();

  // Passes `true` to the four store loads, unlike the first load on mount, and reloads the batch
  // as well. Material names are not asked for again.
  function refresh() {
    const state = useAppStore.getState();
    void state.loadCraftCards(true);
    void state.loadCraftTerms(true);
    void state.loadCraftMergeReviews(true);
    void state.loadCraftDistillLedgers(true);
    void batch.reload();
  }
  return (
    <TabbedPage
      title={t("craft.title")}
      value={tab}
      onValueChange={setCraftTab}
      items={CRAFT_TABS.map(({ id, labelKey }) => ({ value: id, label: t(labelKey) }))}
      actions={<IconButton icon="refresh" label={t("craft.action.refresh")} placement="top" onClick={refresh} />}
    >
      <Stats />
      <RunningStrip progress={progress} ledgers={ledgers} materialNames={materialNames} t={t} />
      <ActiveFilters />
      {tab === "queue" && <Queue batch={batch} listPlace={listPlace} />}
      {(tab === "all" || tab === "rejected") && (
        <CardList key={tab} isRejected={tab === "rejected"} listPlace={listPlace} />
      )}
      {tab === "terms" && <CraftTermsView />}
    </TabbedPage>
  );
}

/**
 * Gives the order on screen. Each name is both a field of the result of `craftStats` and the end
 * of a text key, so the three must agree.
 */
const STATS = ["pending", "verified", "rejected", "pendingTerms", "dispute"] as const;

function Stats() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const cards = useAppStore((state) => state.craftCards);
  const terms = useAppStore((state) => state.craftTerms);
  // Counts all loaded cards, whatever tags or material are being filtered by. The walk over them
  // is repeated only when the store holds a new list of cards or terms.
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
  const materialNames = useAppStore((state) => state.materialNames);
  const { clearCraftFilters, toggleCraftTagFilter } = useAppStore.getState();
  // A material alone or a single tag is enough to show the strip; with neither, no empty box is
  // left behind.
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

/**
 * Stands outside the components so that it is the same function at every render; the memoized rows
 * would otherwise all render again with their list.
 */
const openCard = (cardId: string) => void useAppStore.getState().loadCraftCard(cardId, false);

function Queue({ batch, listPlace }: CraftDeskProps) {
  const { openCraftMergeReview, toggleCraftTagFilter } = useAppStore.getState();
  return (
    <CraftQueueView
      cards={useAppStore((state) => state.craftCards)}
      mergeReviews={useAppStore((state) => state.craftMergeReviews)}
      terms={useAppStore((state) => state.craftTerms)}
      materialNames={useAppStore((state) => state.materialNames)}
      progress={useAppStore((state) => state.craftDistillProgress)}
      tagFilter={useAppStore((state) => state.craftTagFilter)}
      materialFilter={useAppStore((state) => state.craftMaterialFilter)}
      onOpenCard={openCard}
      onOpenReview={openCraftMergeReview}
      onToggleTag={toggleCraftTagFilter}
      listPlace={listPlace}
      batchTargets={batch.targets}
      batchBusy={batch.isBusy}
      onBatchDistill={() => void batch.run()}
    />
  );
}

/**
 * The desk keys this list by tab, so going from "all" to "rejected" mounts a new one. `listPlace`
 * is the same ref for both and for the queue.
 */
function CardList({ isRejected, listPlace }: { isRejected: boolean; listPlace: RefObject<number> }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const cards = useAppStore((state) => state.craftCards);
  const terms = useAppStore((state) => state.craftTerms);
  const tags = useAppStore((state) => state.craftTagFilter);
  const materialId = useAppStore((state) => state.craftMaterialFilter);
  const isLoading = useAppStore((state) => state.craftCardsLoading);
  const error = useAppStore((state) => state.craftCardsError);
  // The store says "no material" with null, the filter by leaving it undefined. Without
  // `isRejected` no status is asked for, so the "all" tab holds the rejected cards too.
  const rows = useMemo(
    () =>
      filterCraftCards(cards, {
        tags,
        materialId: materialId ?? undefined,
        status: isRejected ? "rejected" : undefined,
      }),
    [cards, tags, materialId, isRejected],
  );
  // A new object at each render, which does no harm: it is spread into the row, and `memo`
  // compares the single props.
  const row = { terms, tagFilter: tags, onOpen: openCard, onToggleTag: useAppStore.getState().toggleCraftTagFilter };
  // The loading text and the empty state are only for a list without rows. Cards already there
  // stay in view during a reload, and after an error they stay below the notice; an error also
  // holds back the empty state, which would claim there is nothing.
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
      <WindowedRows
        place={listPlace}
        rows={rows.map((card) => ({ key: card.cardId, view: () => <CraftCardRow card={card} {...row} /> }))}
      />
    </>
  );
}

/*
 * Holds the four lists of the craft page and loads each through the same pair of helpers, which
 * get the list's loaded flag and the steps of a request. An answer replaces the rows and sets the
 * flag; a failure leaves both untouched. Marking the lists outdated lowers the flags and sends
 * nothing, so the reading is left to the next load.
 */
import type { CraftCardSummary, CraftDistillLedger, CraftMergeReview, CraftTerm } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { listLoad, loading } from "../latest-request";
import { keepUnchangedRows } from "../unchanged-rows";
import { craftRequests } from "./craft-requests";

/** The lists that the craft page is made of. A list that cannot be loaded stays as it was. */
export interface CraftLists {
  /**
   * Tells an empty list that was read from one that was never read, which the rows alone cannot
   * show.
   */
  craftCardsLoaded: boolean;
  /** All cards, the last updated first. */
  craftCards: CraftCardSummary[];
  craftCardsLoading: boolean;
  /**
   * Only the cards keep their error in the store; the other lists write theirs to the console.
   */
  craftCardsError: string | null;

  craftTermsLoaded: boolean;
  craftTerms: CraftTerm[];
  craftTermsLoading: boolean;

  craftMergeReviewsLoaded: boolean;
  /** Those that wait for the author. */
  craftMergeReviews: CraftMergeReview[];
  craftMergeReviewsLoading: boolean;

  craftDistillLedgersLoaded: boolean;
  /** One for each material that was ever distilled. */
  craftDistillLedgers: CraftDistillLedger[];

  loadCraftCards(force?: boolean): Promise<void>;
  loadCraftTerms(force?: boolean): Promise<void>;
  loadCraftMergeReviews(force?: boolean): Promise<void>;
  loadCraftDistillLedgers(force?: boolean): Promise<void>;
  /** The craft page is to read its lists again when it is shown next, after what was done on the materials page. */
  outdateCraftLists(): void;
}

export const createCraftLists: CreateSlice<CraftLists> = (set, get, desktop) => {
  const requests = craftRequests(desktop);

  return {
    craftCardsLoaded: false,
    craftCards: [],
    craftCardsLoading: false,
    craftCardsError: null,
    craftTermsLoaded: false,
    craftTerms: [],
    craftTermsLoading: false,
    craftMergeReviewsLoaded: false,
    craftMergeReviews: [],
    craftMergeReviewsLoading: false,
    craftDistillLedgersLoaded: false,
    craftDistillLedgers: [],

    loadCraftCards: listLoad(
      () => get().craftCardsLoaded,
      loading({
        // Clears the error of the last try, so an old message does not stand beside a running
        // request.
        begin: () => set({ craftCardsLoading: true, craftCardsError: null }),
        ask: () => requests.listCraftCards({ sort: "updated-desc" }),
        // The rows on hand are read when the answer arrives, not when the request starts, so the
        // comparison is with what the store holds by then. Each row is identified by its cardId.
        end: (cards) =>
          set({
            craftCards: keepUnchangedRows(get().craftCards, cards, ({ cardId }) => cardId),
            craftCardsLoaded: true,
            craftCardsLoading: false,
          }),
        // The loaded flag is not raised here, so a first load that fails does not pass for an
        // empty list.
        fail: (craftCardsError) => set({ craftCardsError, craftCardsLoading: false }),
      }),
    ),
    loadCraftTerms: listLoad(
      () => get().craftTermsLoaded,
      loading({
        begin: () => set({ craftTermsLoading: true }),
        ask: () => requests.listCraftTerms({}),
        end: (terms) =>
          set({
            craftTerms: keepUnchangedRows(get().craftTerms, terms, ({ termId }) => termId),
            craftTermsLoaded: true,
            craftTermsLoading: false,
          }),
        fail(reason) {
          warn("terms", reason);
          // The loading flag has to be lowered here as well, or the terms would seem to load
          // forever after a failure.
          set({ craftTermsLoading: false });
        },
      }),
    ),
    loadCraftMergeReviews: listLoad(
      () => get().craftMergeReviewsLoaded,
      loading({
        begin: () => set({ craftMergeReviewsLoading: true }),
        ask: () => requests.listCraftMergeReviews({}),
        end: (reviews) =>
          set({
            craftMergeReviews: keepUnchangedRows(get().craftMergeReviews, reviews, ({ reviewId }) => reviewId),
            craftMergeReviewsLoaded: true,
            craftMergeReviewsLoading: false,
          }),
        fail(reason) {
          warn("merge reviews", reason);
          set({ craftMergeReviewsLoading: false });
        },
      }),
    ),
    loadCraftDistillLedgers: listLoad(
      () => get().craftDistillLedgersLoaded,
      loading({
        // There is no begin step, because the ledgers have no loading flag to raise; for the same
        // reason a failure has nothing to reset.
        ask: () => requests.getCraftDistillStatus({}),
        end: (ledgers) =>
          set({
            craftDistillLedgers: keepUnchangedRows(get().craftDistillLedgers, ledgers, (ledger) => ledger.materialId),
            craftDistillLedgersLoaded: true,
          }),
        fail: (reason) => warn("ledgers", reason),
      }),
    ),
    // The rows stay in place, so there is still something to show until new ones arrive. The flag
    // for material names is lowered too, although it is not one of the fields declared in
    // CraftLists.
    outdateCraftLists: () =>
      set({
        craftCardsLoaded: false,
        craftDistillLedgersLoaded: false,
        craftTermsLoaded: false,
        craftMergeReviewsLoaded: false,
        materialNamesLoaded: false,
      }),
  };
};

/** The page says nothing of these lists when they cannot be loaded. */
const warn = (list: string, reason: string) => console.warn(`[craft-lists] ${list}:`, reason);

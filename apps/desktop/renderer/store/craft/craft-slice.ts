/*
 * Keeps the state of the craft pages and runs the author's actions on cards, terms, merges and
 * distillations. An action sends its request, gives the reply back to the caller, and starts
 * forced reloads of what the change may have touched without waiting for them. The open card has a
 * single chain of loads, which a saved change or closing the card cuts off, so that an older
 * answer cannot land on top. Progress events update a record by material; ended runs are gathered
 * in a burst that reloads once. Events are dropped while neither page is active, and the record is
 * emptied when the pages come back into view.
 */
import type {
  CraftCard,
  CraftCardPatch,
  CraftCardReply,
  CraftCardReviewInput,
  CraftDistillProgressEvent,
  CraftDistillReply,
  CraftMergeReviewInput,
  CraftMergeReviewReply,
  CraftTermApprovalReply,
  CraftTermMergeReply,
} from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";
import { createLatestRequest, loading } from "../latest-request";
import { createPushBurst } from "../push-burst";
import { createCardChanges } from "./card-changes";
import { type CraftLists, createCraftLists } from "./craft-lists";
import { craftRequests } from "./craft-requests";

/** What the craft page shows, and the materials page of distillations. It belongs to no project. */
export interface CraftSlice extends CraftLists {
  craftTab: "queue" | "all" | "rejected" | "terms";
  /** Cards with any of these tags are shown. */
  craftTagFilter: string[];
  /**
   * Null while cards of every material are shown.
   */
  craftMaterialFilter: string | null;
  craftActiveReviewId: string | null;

  craftCardDetail: CraftCard | null;
  /** The card that is open; it may still be on its way. */
  craftCardDetailId: string | null;
  craftCardDetailLoading: boolean;
  craftCardDetailError: string | null;

  /** By the id of the material. */
  craftDistillProgress: Record<string, CraftDistillProgressEvent>;
  craftEventsSubscribed: boolean;
  /** The craft page or the materials page is shown. */
  craftSurfacesVisible: boolean;

  setCraftTab(tab: CraftSlice["craftTab"]): void;
  toggleCraftTagFilter(tag: string): void;
  clearCraftFilters(): void;
  /** Shows what waits for the author of this material alone. */
  openCraftForMaterial(materialId: string): void;
  openCraftMergeReview(reviewId: string): void;
  closeCraftMergeReview(): void;
  /** Opens the card at once. */
  loadCraftCard(cardId: string, force?: boolean): Promise<void>;
  clearCraftCard(): void;

  // These give the main process's answer, refusals included, and reject when the request fails.
  patchCraftCard(cardId: string, patch: CraftCardPatch): Promise<CraftCardReply>;
  reviewCraftCard(input: CraftCardReviewInput): Promise<CraftCardReply>;
  resolveCraftMergeReview(input: CraftMergeReviewInput): Promise<CraftMergeReviewReply>;
  approveCraftTerm(termId: string): Promise<CraftTermApprovalReply>;
  mergeCraftTerm(termId: string, mergeIntoTermId: string): Promise<CraftTermMergeReply>;
  runCraftDistill(materialIds: string[]): Promise<CraftDistillReply>;

  subscribeCraftEvents(): void;
  handleCraftDistillProgress(event: CraftDistillProgressEvent): void;
  onCraftSurfacesVisibility(visible: boolean): void;
}

export const createCraftSlice: CreateSlice<CraftSlice> = (set, get, desktop) => {
  const requests = craftRequests(desktop);
  // Saves and verdicts must share this one object: it is what lets a verdict wait for the text
  // saved before it.
  const cardChanges = createCardChanges(desktop);
  const cardLoads = createLatestRequest();

  const isShown = () => get().activePage === "craft" || get().activePage === "materials";
  const burst = createPushBurst<CraftDistillProgressEvent>({
    isShown,
    reload() {
      void get().loadCraftDistillLedgers(true);
      // The materials page shows no craft lists, so they are only marked as outdated there and not
      // fetched.
      if (get().activePage !== "craft") {
        get().outdateCraftLists();
        return;
      }
      void get().loadCraftCards(true);
      void get().loadCraftMergeReviews(true);
      void get().loadCraftTerms(true);
    },
  });

  /** An answer that comes late never opens a card again that the author has left. */
  async function showChanged(change: Promise<CraftCardReply>) {
    // A failed request rejects here, before any state is touched.
    const reply = await change;
    if (!reply.ok) return reply;
    if (get().craftCardDetailId === reply.card.cardId) {
      // Has to go with the `set` below: a load that was asked for before the change would
      // otherwise end later and put the older card back.
      cardLoads.supersede();
      set({ craftCardDetail: reply.card, craftCardDetailLoading: false, craftCardDetailError: null });
    }
    // Also when another card is open by now, since the list holds the changed one as well.
    void get().loadCraftCards(true);
    return reply;
  }

  return {
    ...createCraftLists(set, get, desktop),
    ...noCard,
    craftTab: "queue",
    craftTagFilter: [],
    craftMaterialFilter: null,
    craftActiveReviewId: null,
    craftDistillProgress: {},
    craftEventsSubscribed: false,
    craftSurfacesVisible: false,

    setCraftTab: (craftTab) => set({ craftTab }),
    // With ["a", "b"], toggling "a" gives ["b"], and toggling "c" gives ["a", "b", "c"].
    toggleCraftTagFilter: (tag) =>
      set(({ craftTagFilter: tags }) => ({
        craftTagFilter: tags.includes(tag) ? tags.filter((other) => other !== tag) : [...tags, tag],
      })),
    clearCraftFilters: () => set({ craftTagFilter: [], craftMaterialFilter: null }),
    // Tags chosen earlier are dropped, or they could hide part of what this material has waiting.
    openCraftForMaterial: (craftMaterialFilter) => set({ craftMaterialFilter, craftTagFilter: [], craftTab: "queue" }),
    openCraftMergeReview: (craftActiveReviewId) => set({ craftActiveReviewId }),
    closeCraftMergeReview: () => set({ craftActiveReviewId: null }),

    async loadCraftCard(cardId, force = false) {
      // A load that failed leaves the id but a null card, so opening the same card again does ask
      // anew.
      if (!force && get().craftCardDetailId === cardId && get().craftCardDetail) return;
      // The chosen function is called apart from `cardLoads`, so neither of the two may rely on
      // `this`.
      await (force ? cardLoads.restart : cardLoads.join)(
        cardId,
        loading({
          // The card itself is left alone here: until the answer comes, `craftCardDetail` can
          // still be the one opened before, and only the id tells which is open.
          begin: () => set({ craftCardDetailId: cardId, craftCardDetailLoading: true, craftCardDetailError: null }),
          ask: () => requests.getCraftCard(cardId),
          end: (craftCardDetail) => set({ craftCardDetail, craftCardDetailLoading: false }),
          fail: (craftCardDetailError) =>
            set({ craftCardDetail: null, craftCardDetailError, craftCardDetailLoading: false }),
        }),
      );
    },
    clearCraftCard() {
      // Without this, a load still under way would fill in the card after it was closed.
      cardLoads.supersede();
      set(noCard);
    },

    patchCraftCard: (cardId, patch) => showChanged(cardChanges.save(cardId, patch)),
    reviewCraftCard: (input) => showChanged(cardChanges.review(input)),

    async resolveCraftMergeReview(input) {
      const reply = await requests.resolveCraftMergeReviewApi(input);
      if (reply.ok) {
        void get().loadCraftMergeReviews(true);
        void get().loadCraftCards(true);
      }
      return reply;
    },
    async approveCraftTerm(termId) {
      const reply = await requests.approveCraftTermApi(termId);
      if (reply.ok) void get().loadCraftTerms(true);
      return reply;
    },
    async mergeCraftTerm(termId, mergeIntoTermId) {
      const reply = await requests.mergeCraftTermApi({ termId, mergeIntoTermId });
      // A merge reloads the cards too, whereas an approval reloads the terms alone.
      if (reply.ok) {
        void get().loadCraftTerms(true);
        void get().loadCraftCards(true);
      }
      return reply;
    },
    async runCraftDistill(materialIds) {
      const reply = await requests.runCraftDistillApi({ materialIds });
      if (!reply.ok) return reply;
      // A skipped material can matter as well. With nothing queued and one skipped as
      // "text-corrected", ledgers and cards are both reloaded; with one queued and none skipped,
      // only the ledgers; with nothing queued and other reasons, neither.
      const isRechecked = reply.skipped.some(({ reason }) => reason === "text-corrected");
      if (reply.queued.length > 0 || isRechecked) void get().loadCraftDistillLedgers(true);
      if (isRechecked) void get().loadCraftCards(true);
      return reply;
    },

    subscribeCraftEvents() {
      if (get().craftEventsSubscribed) return;
      // The flag is set only once the subscription stands. If it cannot be heard, the result is
      // null and a later call tries again.
      if (requests.subscribeCraftDistillProgress(get().handleCraftDistillProgress)) {
        set({ craftEventsSubscribed: true });
      }
    },

    handleCraftDistillProgress(event) {
      if (!isShown()) return;
      const { craftDistillProgress } = get();
      // The newest event replaces the one before it for the same material; other materials keep
      // theirs.
      if (event.status === "running" || event.status === "pending") {
        set({ craftDistillProgress: { ...craftDistillProgress, [event.materialId]: event } });
        return;
      }
      // Any other status counts as an end, failures included. The entry goes at once, while the
      // reload waits in the burst, so that several runs ending together do not each cause one.
      set({ craftDistillProgress: withoutKey(craftDistillProgress, event.materialId) });
      burst.add(event);
    },

    onCraftSurfacesVisibility(visible) {
      // Being told the same thing twice must not empty the progress or start the reloads again.
      if (visible === get().craftSurfacesVisible) return;
      set({ craftSurfacesVisible: visible });
      if (!visible) return;
      // A run that ended while another page was shown would stay here for ever. One that goes on is back in a second.
      set({ craftDistillProgress: {} });
      void get().loadCraftCards(true);
      void get().loadCraftTerms(true);
      void get().loadCraftMergeReviews(true);
      void get().loadCraftDistillLedgers(true);
      void get().loadMaterialNames(true);
    },
  };
};

/**
 * Spread into the first state and set again on closing, so that all four fields change together.
 * It stands below its use, which works because it is read only when the slice is created, after
 * this module has been evaluated.
 */
const noCard = {
  craftCardDetail: null,
  craftCardDetailId: null,
  craftCardDetailLoading: false,
  craftCardDetailError: null,
};

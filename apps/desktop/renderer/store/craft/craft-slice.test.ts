/*
 * Checks the craft slice through a whole app store whose desktop calls are answered by hand. The
 * tests hold requests open and answer them in a chosen order, because the rules they guard are
 * about timing: a verdict waits for the text, a late answer does not replace a newer card, and an
 * ended distillation does not linger. `asked` holds the requests in the order in which they were
 * sent, so an index picks the one to answer.
 */
import type {
  BrimelDesktop,
  CraftCard,
  CraftCardReply,
  CraftDistillLedger,
  CraftDistillProgressEvent,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { PUSH_BURST_MS } from "../push-burst";

beforeEach(() => {
  installLocalStorage();
  // Only these two are faked, so that a test decides when the delay of a push burst has passed.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
});

function openWindow() {
  const cards = answeredLater<[{ cardId: string }], CraftCard | null>();
  const saves = answeredLater<[unknown], CraftCardReply>();
  const verdicts = answeredLater<[unknown], CraftCardReply>();
  const ledgers = answeredLater<[unknown], CraftDistillLedger[]>();
  const store = createAppStore({
    craftCardGet: cards.request,
    craftCardPatch: saves.request,
    craftCardReview: verdicts.request,
    craftDistillStatus: ledgers.request,
    // Answers at once, unlike the requests above: a saved card also reloads the list, which no
    // test here looks at.
    craftCardList: async () => [],
  } as unknown as BrimelDesktop);
  // The slice drops progress events unless the craft or the materials page is active, so the third
  // test depends on this.
  store.setState({ activePage: "materials" });
  return { state: store.getState, setState: store.setState, cards, saves, verdicts, ledgers };
}

const card = (cardId: string, title = "") => ({ cardId, title }) as CraftCard;
const progress = (materialId: string, status: CraftDistillProgressEvent["status"]): CraftDistillProgressEvent => ({
  materialId,
  status,
  phase: null,
  elapsedMs: 0,
});

it("sends a verdict after the text that it judges, and not at all when that text is refused", async () => {
  const { state, saves, verdicts } = openWindow();
  void state().patchCraftCard("a", { title: "一" });
  const verdict = state().reviewCraftCard({ cardId: "a", action: "verify" });
  void state().patchCraftCard("b", { title: "二" });
  // Both saves are out at once: card b does not wait for card a. The verdict on a does.
  await vi.waitFor(() => expect(saves.asked).toHaveLength(2));
  expect(verdicts.asked).toHaveLength(0);
  await saves.asked[0]?.answer({ ok: true, card: card("a") });
  await verdicts.asked[0]?.answer({ ok: true, card: card("a") });
  expect(await verdict).toMatchObject({ ok: true });

  const refusal: CraftCardReply = { ok: false, error: "invalid-input", message: "title 须为非空字符串" };
  void state().patchCraftCard("a", { title: "" });
  // This one is accepted later, but it does not make up for the refused title before it.
  void state().patchCraftCard("a", { dispute: true });
  const unsent = state().reviewCraftCard({ cardId: "a", action: "verify" });
  // Three and not four: the second save of card a is held back until the first is answered, so
  // `asked[3]` exists only after the refusal.
  await vi.waitFor(() => expect(saves.asked).toHaveLength(3));
  await saves.asked[2]?.answer(refusal);
  await saves.asked[3]?.answer({ ok: true, card: card("a") });
  expect(await unsent).toEqual(refusal);
  expect(verdicts.asked).toHaveLength(1);

  // The refusal stopped one verdict, not those after it.
  void state().reviewCraftCard({ cardId: "a", action: "verify" });
  await vi.waitFor(() => expect(verdicts.asked).toHaveLength(2));
});

it("shows a saved card at once, unless the author has opened another", async () => {
  const { state, cards, saves } = openWindow();
  void state().loadCraftCard("a");
  void state().patchCraftCard("a", { title: "新" });
  await vi.waitFor(() => expect(saves.asked).toHaveLength(1));
  await saves.asked[0]?.answer({ ok: true, card: card("a", "新") });
  // Asked for before the save, this answer still has the old title and must be dropped.
  await cards.asked[0]?.answer(card("a", "旧"));
  expect(state()).toMatchObject({ craftCardDetail: { title: "新" }, craftCardDetailLoading: false });

  void state().patchCraftCard("a", { title: "更新" });
  void state().loadCraftCard("b");
  await cards.asked[1]?.answer(card("b"));
  await saves.asked[1]?.answer({ ok: true, card: card("a", "更新") });
  expect(state()).toMatchObject({ craftCardDetailId: "b", craftCardDetail: { cardId: "b" } });
});

it("follows distillations, and forgets those that ended while nobody looked", () => {
  const { state, setState, ledgers } = openWindow();
  setState({ craftCardsLoaded: true });
  for (const id of ["a", "b"]) state().handleCraftDistillProgress(progress(id, "running"));
  state().handleCraftDistillProgress(progress("a", "failed"));
  expect(Object.keys(state().craftDistillProgress)).toEqual(["b"]);
  // Only the failed run of a has reached the burst; b is still running.
  vi.advanceTimersByTime(PUSH_BURST_MS);
  expect(ledgers.asked).toHaveLength(1);
  expect(state().craftCardsLoaded).toBe(false);

  setState({ activePage: "decon" });
  // Dropped, because neither page is active: b stays listed as running until the craft page shows
  // up.
  state().handleCraftDistillProgress(progress("b", "done"));
  setState({ activePage: "craft" });
  state().onCraftSurfacesVisibility(true);
  expect(state().craftDistillProgress).toEqual({});
});

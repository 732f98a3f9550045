// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import { CraftCardDetail } from "./card-detail";

// Vitest runs this before the imports; as ordinary code it would come after the store had been
// loaded, too late for the bridge to be found.
vi.hoisted(() => {
  const claim = { condensed: "", points: [], scenarios: [], counterexamples: [] };
  const card = { cardId: "c1", title: "", status: "rejected", rejectReason: "empty", confidence: 1, tags: [], claim };
  // The window's store takes it over when it is loaded.
  Object.assign(window, { brimelDesktop: { craftCardGet: async () => ({ ...card, teachings: [] }) } });
});

it("shows why the author rejected a card in the words that they chose", async () => {
  // Tells React that updates here are wrapped in `act`, which otherwise logs warnings.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  useAppStore.setState({ resolvedLocale: "en-US" });
  const page = document.createElement("div");
  const root = createRoot(page);
  // The async form also lets the card's promise settle and its render finish before the text is
  // read.
  await act(async () => root.render(<CraftCardDetail cardId="c1" />));
  expect(page.textContent).toContain("Reject reason: empty");
  act(() => root.unmount());
});

// @vitest-environment jsdom
import type { CraftTerm } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useAppStore } from "../store/use-app-store";
import { CraftTermsView } from "./terms-view";

// Imports are hoisted above ordinary statements, so the bridge object has to be set in a hoisted
// block to be there before the store module is loaded.
vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  Object.assign(window, { brimelDesktop: {} });
});

it("approves one term at a double click, though the next one has moved up by then", async () => {
  // Tells React that act is in use here; without the flag it warns about each update.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const pending = ["a", "b"].map((termId) => ({ termId, name: termId, category: "fubi", status: "pending" }));
  const approved: string[] = [];
  useAppStore.setState({
    craftTerms: pending as CraftTerm[],
    // Takes the term off the list at once, as an approval would, so that b moves into the first
    // place before the second click. The refusal that it returns does not matter to the test,
    // which looks at the ids it was called with.
    async approveCraftTerm(termId) {
      approved.push(termId);
      useAppStore.setState(({ craftTerms }) => ({ craftTerms: craftTerms.filter((term) => term.termId !== termId) }));
      return { ok: false, error: "not-found" };
    },
  });
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  await act(async () => root.render(<CraftTermsView />));
  for (const detail of [1, 2]) {
    // The button is looked up anew for each click. The second click, with a detail of 2, therefore
    // lands on the button of b, as it would under a resting pointer.
    const button = page.querySelector("button");
    await act(async () => button?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail })));
  }
  expect(approved).toEqual(["a"]);
  act(() => root.unmount());
});

// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { translate } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { PatchReviewIssues } from "./patch-review-issues";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

// Two scenes that cause each other are staged as a pending patch, and the card drawn for them must
// show their titles and the translated loop texts.
it("tells an issue, and what to do about it, in the author's words", async () => {
  // React looks for this global before it lets act() flush updates without a warning.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const nodes = ["灯油", "靠岸"].map((title, at) => {
    return { id: `s${at}`, title, storyTime: at, presentationOrder: { chapter: at, pos: 0 } };
  });
  // Index 0 gives s0 → s1 and index 1 gives s1 → s0, which closes the loop.
  const edges = ["s0", "s1"].map((from, at) => ({ id: `e${at}`, from, to: `s${1 - at}`, type: "CAUSAL" }));
  const proposed = { field: "scene_graph", action: "set", data: { nodes, edges, lines: [] }, fieldVersion: 1 } as const;
  const patches = [{ ...proposed, generatedBy: "" }];
  useAppStore.setState({ resolvedLocale: "en-US" });
  useAppStore.getState().setPendingPatch("s1", { runId: "s1", createdAt: "", patches });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<PatchReviewIssues sessionId="s1" />));
  // The card is unfolded first, and its targets are read only after that.
  act(() => document.querySelector<HTMLElement>("[aria-expanded]")?.click());
  const targets = [...document.querySelectorAll("[class*=targets] span")].map(({ textContent }) => textContent);
  // Titles, not the ids s0 and s1, so the names must have come from the proposed graph.
  expect(targets).toEqual(["灯油", "靠岸"]);
  for (const key of ["loop", "openLoop"]) {
    expect(document.body.textContent).toContain(translate("en-US", `told.structure.${key}`));
  }
  act(() => root.unmount());
});

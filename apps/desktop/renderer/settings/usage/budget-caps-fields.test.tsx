// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { BudgetCaps } from "./budget-caps";
import { BudgetCapsFields } from "./budget-caps-fields";

// Tells React that updates are wrapped in act; without it, React warns about the environment.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

/**
 * Hoisted code runs before the imports, so the bridge is on the window by the time the store's
 * module is loaded.
 */
const saved = vi.hoisted(() => {
  const saved: object[] = [];
  // The window's store takes it over when it is loaded.
  const brimelDesktop = {
    loadUserPreferences: async () => ({}),
    saveUserPreferences: async (preferences: object) => saved.push(preferences),
  };
  Object.assign(window, { brimelDesktop });
  return saved;
});

test("a saved line stays in its field, although the page does not know it yet", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const draw = (caps: BudgetCaps) =>
    act(async () => root.render(<BudgetCapsFields {...caps} onSaved={() => undefined} t={(key) => key} />));
  await draw({});
  const inputs = [...document.querySelectorAll("input")];
  const shown = () => inputs.map(({ value }) => value);
  const typeAndLeave = (line: number, text: string) =>
    act(async () => {
      const input = inputs[line];
      input?.focus();
      // React tracks the value through a setter on the element itself. Going through the
      // prototype's setter leaves that record old, so the input event counts as a change.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, text);
      input?.dispatchEvent(new Event("input", { bubbles: true }));
      await Promise.resolve();
      input?.blur();
    });

  await typeAndLeave(0, "13");
  // toEqual ignores keys that are undefined, so the missing hard line need not be listed.
  expect(saved).toEqual([{ budgetSoftCny: 13 }]);
  // Zero is refused, so leaving puts back the lines last saved.
  await typeAndLeave(1, "0");
  expect(shown()).toEqual(["13", ""]);
  await draw({ softCny: 13 });
  await draw({ softCny: 12, hardCny: 40 });
  expect(shown()).toEqual(["12", "40"]);
  act(() => root.unmount());
});

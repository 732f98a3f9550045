// @vitest-environment jsdom
import { setImmediate } from "node:timers/promises";
import type { MaterialReingestReply, MaterialSummary } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { answeredLater } from "../../../../tests/support/answered-later";
import { useMaterialActions } from "./material-actions";

/**
 * vi.hoisted runs this before the imports are evaluated, so the bridge object is already on window
 * when the store module loads. The same object is returned, which lets a test put its own methods
 * on it later.
 */
const main = vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  const brimelDesktop: Record<string, unknown> = {};
  Object.assign(window, { brimelDesktop });
  return brimelDesktop;
});
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

let shown: ReturnType<typeof useMaterialActions> | undefined;
function List() {
  shown = useMaterialActions();
  return null;
}

it("marks each material as busy until its own work is done", async () => {
  const readings = answeredLater<[{ materialId: string }], MaterialReingestReply>();
  main.reingestMaterial = readings.request;
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<List />));
  await act(async () => {
    for (const materialId of ["a", "b"]) shown?.actions.reingest({ materialId, name: materialId } as MaterialSummary);
    // One turn of the event loop lets the work on both materials get as far as its request, so
    // both are waiting before the first is answered.
    await setImmediate();
  });
  await act(async () => readings.asked[0]?.answer({ ok: true, outcome: "registered", materialId: "a" }));
  // Only a was answered: ["a", "b"] loses a, and b stays because its request is still open.
  expect(shown?.busyIds).toEqual(["b"]);
  act(() => root.unmount());
});

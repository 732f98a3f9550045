// @vitest-environment jsdom
import type { SceneGraph } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { useAppStore } from "../../store/use-app-store";
import { useSceneTexts } from "./text-edits";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: { syncField: async () => undefined } }));

const graph = { nodes: [{ id: "s1", title: "灯油", lineTags: [] }], edges: [], lines: [] } as unknown as SceneGraph;
/**
 * Replaces the whole fieldMetadata with this one entry, so that two calls differ in nothing but
 * the lock.
 */
const lock = (locked: boolean) =>
  useAppStore.setState({
    fieldMetadata: { scene_graph: { version: 1, source: "user", locked, dependsOn: [], stale: false } },
  });

/**
 * Each render puts the hook's newest result here. The test has to read it again after every act,
 * as an earlier result may hold old text.
 */
let texts: ReturnType<typeof useSceneTexts> | undefined;
function Fields() {
  texts = useSceneTexts(graph.nodes[0] as SceneGraph["nodes"][number]);
  return null;
}

it("keeps what is typed while the structure is locked, and writes it once that is unlocked", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  // Registered before anything can fail, so the real timers come back even if an expectation
  // throws.
  onTestFinished(() => void vi.useRealTimers());
  useAppStore.setState({ currentProject: { path: "/长夜", name: "", type: "novel" } });
  useAppStore.setState({ projectDocumentHydrated: true, creativeFields: { scene_graph: graph } });
  lock(true);

  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Fields />));
  act(() => texts?.type("summary", "灯油被人掺了水。"));
  act(() => vi.advanceTimersByTime(600));
  // The wait has passed under the lock, and the typed text is still what the field shows.
  expect(texts?.textOf("summary")).toBe("灯油被人掺了水。");

  // Nothing is typed again: unlocking and another 600 ms must be enough to bring the kept text
  // into the graph.
  act(() => lock(false));
  act(() => vi.advanceTimersByTime(600));
  expect(useAppStore.getState().creativeFields.scene_graph).toMatchObject({
    nodes: [{ id: "s1", summary: "灯油被人掺了水。" }],
  });
  act(() => root.unmount());
});

/*
 * Checks when applied patches are announced, with a real store on top of a faked desktop bridge. A
 * test stages patches for the session "s1", calls `applySelected`, waits for `whenFieldsSaved` and
 * then reads the toasts. Store, toasts and `failure` are set anew before each test, so that none
 * sees what another left behind.
 */
import type { BrimelDesktop, FieldPatchEntry, FieldPatchSet } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { type AppStore, createAppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import { applySelected } from "./apply-patches";

let store: AppStore;
/**
 * The fake reads this at the moment of saving, so a test can set it after the store has been
 * built.
 */
let failure: string | undefined;

beforeEach(() => {
  installLocalStorage();
  failure = undefined;
  useToastStore.setState({ toasts: [] });
  const applyAgentFieldPatch = async (_project: string, { patches }: FieldPatchSet) => {
    if (failure) throw new Error(failure);
    // The fallback keeps the destructuring from throwing for a set without an outline; `data` is
    // then undefined.
    const { data } = patches.find(({ field }) => field === "outline") ?? {};
    return { applied: { outline_v2: data, field_metadata: { outline: { version: 3, source: "agent" } } }, skipped: [] };
  };
  store = createAppStore({ applyAgentFieldPatch } as unknown as BrimelDesktop);
  store.setState({
    resolvedLocale: "zh-CN",
    projectDocumentHydrated: true,
    currentProject: { path: "/长夜", name: "长夜", type: "novel" },
    creativeFields: { outline: { phases: [{ id: "1", title: "潮信" }] } },
    fieldMetadata: { outline: { version: 2, source: "user", locked: false, dependsOn: [], stale: false } },
  });
});

const state = () => store.getState();
const toasts = () => useToastStore.getState().toasts;
const patch = (field: FieldPatchEntry["field"], data: unknown): FieldPatchEntry => ({
  field,
  data,
  action: "set",
  fieldVersion: 3,
  generatedBy: "outline_update",
});
const stage = (...patches: FieldPatchEntry[]) =>
  state().setPendingPatch("s1", { runId: "s1", createdAt: "2025-01-31T00:00:00.000Z", patches });
const draft = patch("chapter_candidate", { chapterId: "c1", runId: "r", candidate: { content: "雨停了。" } });
/**
 * The store knows only volume "1". Volume "2" has no title and is dropped by the diff, so the
 * toast counts one new volume and its button leads to "3".
 */
const newVolume = { phases: [{ id: "1", title: "潮信" }, { id: "2" }, { id: "3", title: "无名船" }] };

it("announces an outline that is on disk, and leads to its first new volume", async () => {
  stage(patch("outline", newVolume), patch("scene_graph", { nodes: [], lines: [], edges: [] }), draft);
  applySelected(store, "s1", ["chapter_candidate"]);
  // The save is still under way here, so nothing may have been announced yet.
  expect(toasts()).toEqual([]);
  await state().whenFieldsSaved();
  expect(toasts().map(({ message }) => message)).toEqual(["已落盘：大纲 v3 · +1 卷", "已落盘：场景图"]);
  toasts()[0]?.action?.onClick();
  expect(state()).toMatchObject({ activePage: "outline", outlineFocusTarget: { section: "phase", id: "3" } });
  // The excluded chapter draft has to stay pending, while the two applied patches leave the set.
  expect(state().pendingPatchBySession.s1?.patch.patches).toMatchObject([draft]);
});

it("announces nothing that could not be saved", async () => {
  failure = "disk full";
  stage(patch("outline", newVolume));
  applySelected(store, "s1", []);
  await state().whenFieldsSaved();
  // The one toast is the store's own message of failure; the notice of success must not follow it.
  expect(toasts().map(({ message }) => message)).toEqual(["保存「总大纲」失败：disk full"]);
});

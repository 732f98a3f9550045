import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop, FieldPatchEntry, FieldPatchSet, ProjectDocument } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { keepWaitingChapter } from "../../../../../packages/desktop-agent/src/chapter-candidates/waiting-chapters";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { rememberSessionProject } from "../../agent-panel/events/session-memory";
import { installProjectSubscription } from "../project/project-subscription";
import { useToastStore } from "../toasts";
import { savesOf } from "./pending-patches";

let home: string;
let path: string;
let book: ProjectDocument;
let window: StoreInMemory;
let applyPatch: BrimelDesktop["applyAgentFieldPatch"];

beforeEach(async () => {
  useToastStore.setState({ toasts: [] });
  home = realpathSync(mkdtempSync(join(tmpdir(), "pending-patches-")));
  path = join(home, "Documents", "Tessary", "长夜");
  book = makeSampleProject({ folder: path, chapters: 2, charactersPerChapter: 300 });
  window = await startStoreInMemory(home, (desktop) => {
    applyPatch = desktop.applyAgentFieldPatch;
    return { applyAgentFieldPatch: (...args) => applyPatch(...args) };
  });
  installProjectSubscription(window.store);
  await state().openProject({ path, name: "长夜", type: "novel" });
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
});
afterEach(async () => {
  await state().closeProject();
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const stored = () => window.desktop.loadProjectDocument(path);
const messages = () => useToastStore.getState().toasts.map(({ message }) => message);

const patch = (field: FieldPatchEntry["field"], data: unknown, action: FieldPatchEntry["action"] = "set") => ({
  ...{ field, data, action, fieldVersion: 9, generatedBy: "test" },
});
const draft = (chapterId: string, content: string) =>
  patch("chapter_candidate", { chapterId, runId: "run", candidate: { content } });

function stage(...patches: FieldPatchEntry[]) {
  state().setPendingPatch("s1", { runId: "s1", createdAt: new Date().toISOString(), patches });
}

async function endsOf(applied: FieldPatchSet | null) {
  if (!applied) throw new Error("Nothing was applied");
  const saves = [...savesOf(applied)].map(async ([field, saved]) => [field, await saved] as const);
  return Object.fromEntries(await Promise.all(saves));
}

it("writes what the author selected, and leaves the excluded waiting", async () => {
  window.store.setState({ agentSessionId: "s1" });
  const [chapter] = book.novel?.chapters ?? [];
  const outline = { main_goal: "寻灯" };
  stage(
    patch("outline", outline),
    patch("world_setting", { premise: "不要" }),
    patch("overview", { logline: "长夜行", writing_style: "冷峻", tone: 7 }),
    draft(chapter?.id ?? "", "雨停了。"),
  );
  state().togglePatchSelection("world_setting");
  const applied = state().applySelectedPatches(undefined, ["chapter_candidate"]);
  expect(applied?.patches.map(({ field }) => field)).toEqual(["outline", "overview"]);
  expect(state()).toMatchObject({
    creativeFields: { outline, world_setting: book.world_setting },
    fieldMetadata: { outline: { version: 9, source: "agent", stale: false } },
    currentProject: { logline: "长夜行", writingStyle: "冷峻" },
    pendingPatchBySession: { s1: { patch: { patches: [{ field: "chapter_candidate" }] }, issues: [] } },
  });
  expect(await endsOf(applied)).toEqual({ outline: true, overview: true });
  expect(await stored()).toMatchObject({ outline_v2: outline, meta: { logline: "长夜行", writing_style: "冷峻" } });
  state().undoField();
  expect(state().creativeFields.outline).toEqual(book.outline_v2);

  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ chapter_candidate: true });
  expect(state().pendingPatchBySession).toEqual({});
  expect(readFileSync(join(path, chapter?.sections[0]?.content_file ?? ""), "utf8")).toContain("雨停了。");
  expect(state().applySelectedPatches()).toBeNull();
  expect(messages()).toEqual([]);
});

it("keeps a draft that cannot be stored", async () => {
  const [first, second] = book.novel?.chapters ?? [];
  stage(draft(first?.id ?? "", "一稿"), draft(second?.id ?? "", "一稿"));
  const real = applyPatch;
  let fail: ((error: Error) => void) | undefined;
  applyPatch = () =>
    new Promise((_resolve, reject) => {
      fail = reject;
    });
  const applied = state().applySelectedPatches("s1");
  expect(state().pendingPatchBySession).toEqual({});
  stage(draft(first?.id ?? "", "二稿"));
  fail?.(new Error("disk full"));
  expect(await endsOf(applied)).toEqual({ chapter_candidate: false });
  expect(messages()).toEqual([expect.stringContaining("disk full")]);
  const waiting = state().pendingPatchBySession.s1?.patch.patches;
  expect(waiting?.map(({ data }) => data)).toMatchObject([
    { chapterId: second?.id, candidate: { content: "一稿" } },
    { chapterId: first?.id, candidate: { content: "二稿" } },
  ]);
  applyPatch = real;
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ chapter_candidate: true });
});

it("accepts a structure with its errors, and points out its new scenes", async () => {
  const graph = book.scene_graph;
  const [scene, next] = graph?.nodes ?? [];
  if (!graph || !scene || !next) throw new Error("The sample has no scenes");
  const circle = [
    { id: "e1", from: scene.id, to: next.id, type: "CAUSAL" },
    { id: "e2", from: next.id, to: scene.id, type: "CAUSAL" },
  ];
  const changed = { ...graph, nodes: [...graph.nodes, { ...scene, id: "new" }], edges: [...graph.edges, ...circle] };
  stage(patch("scene_graph", changed));
  const errors = state().pendingPatchBySession.s1?.issues.filter(({ severity }) => severity === "error") ?? [];
  expect(errors).not.toEqual([]);
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ scene_graph: true });
  const overrides = (await stored())?.scene_graph?.art_overrides;
  expect(overrides).toContainEqual(expect.objectContaining({ check: errors[0]?.code }));
  expect(state().consumePendingStructureHighlight()).toEqual(["new"]);
  expect(state().consumePendingStructureHighlight()).toEqual([]);

  stage(patch("scene_graph", state().creativeFields.scene_graph));
  expect(state().pendingPatchBySession.s1?.issues.filter(({ severity }) => severity === "error")).toEqual([]);
});

it("takes over what only the main process can work out", async () => {
  const before = state().creativeFields.world_setting;
  stage(patch("world_setting", { premise: "海岛" }, "merge"), patch("outline", undefined, "delete"));
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ world_setting: true, outline: true });
  expect(state().creativeFields).not.toHaveProperty("outline");
  expect(state().creativeFields.world_setting).toEqual({ ...book.world_setting, premise: "海岛" });
  state().undoField();
  state().undoField();
  expect(state().creativeFields).toMatchObject({ world_setting: before, outline: book.outline_v2 });

  await state().whenFieldsSaved();
  state().toggleFieldLock("outline");
  stage({ ...patch("outline", undefined, "delete"), fieldVersion: 20 });
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ outline: false });
  expect(state().creativeFields.outline).toEqual(book.outline_v2);
});

it("never writes a proposal over what came after it", async () => {
  const proposed = { ...patch("outline", { main_goal: "旧" }), fieldVersion: 1 };
  state().updateField("outline", { main_goal: "新" });
  stage(proposed, patch("world_setting", { premise: "海岛" }));
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ world_setting: true });
  expect(messages()).toEqual([expect.stringContaining("Outline")]);
  expect(state().creativeFields.outline).toMatchObject({ main_goal: "新" });
  expect(state().pendingPatchBySession.s1?.patch.patches).toEqual([proposed]);
  expect(state().applySelectedPatches("s1")).toBeNull();
});

it("trusts its own count of a field's versions only as long as the document has taken every edit", async () => {
  await window.desktop.toggleFieldLock(path, "outline");
  state().updateField("outline", { main_goal: "锁着" });
  await state().whenFieldsSaved();
  await window.desktop.toggleFieldLock(path, "outline");
  const recorded = (await stored())?.field_metadata?.outline?.version ?? 0;
  expect(state().fieldMetadata.outline?.version).toBe(recorded + 1);
  stage({ ...patch("outline", { main_goal: "再提" }), fieldVersion: recorded + 1 });
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ outline: true });
  expect((await stored())?.outline_v2).toMatchObject({ main_goal: "再提" });
});

it("keeps the patches of known conversations while another project is open", async () => {
  rememberSessionProject("s1", path);
  stage(patch("outline", {}));
  state().setPendingPatch("unknown", { runId: "r", createdAt: "", patches: [patch("outline", {})] });
  await state().closeProject();
  expect(Object.keys(state().pendingPatchBySession)).toEqual(["s1"]);
  state().clearPendingPatchFor("s1");
  const { pendingPatchBySession } = state();
  state().setPendingPatch("s1", null);
  expect(state().pendingPatchBySession).toBe(pendingPatchBySession);
});

it("offers written chapters again after a restart, until the author has decided on each", async () => {
  const [first, second] = book.novel?.chapters.map(({ id }) => id) ?? [];
  const offer = (sessionId: string, chapterId = "", content = "雨停了。") =>
    keepWaitingChapter(path, {
      ...{ sessionId, createdAt: new Date().toISOString() },
      data: { chapterId, runId: "run", candidate: { content } },
    });
  const waiting = () =>
    Object.entries(state().pendingPatchBySession).map(([sessionId, { patch }]) => [sessionId, patch.patches.length]);
  const reopen = async () => {
    await state().closeProject();
    window.store.setState({ pendingPatchBySession: {} });
    await state().openProject({ path, name: "长夜", type: "novel" });
    await expect.poll(() => state().projectDocumentHydrated).toBe(true);
  };
  offer("s1", first, "旧的一稿。");
  offer("s1", first);
  offer("s2", second);
  await reopen();
  await expect.poll(waiting).toEqual([
    ["s1", 1],
    ["s2", 1],
  ]);

  stage(patch("outline", { main_goal: "寻灯" }));
  state().rejectPatches("s1", ["chapter_candidate"]);
  expect(waiting()).toEqual([
    ["s1", 1],
    ["s2", 1],
  ]);
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ chapter_candidate: true });
  await reopen();
  await expect.poll(waiting).toEqual([["s2", 1]]);
  state().togglePatchSelection("chapter_candidate", "s2");
  expect(state().applySelectedPatches("s2")).toBeNull();
  await expect.poll(() => window.desktop.listWaitingChapters(path)).toEqual([]);
});

/*
 * Runs the store against a sample book in a temporary folder and follows patches from waiting to
 * stored, refused or undone. `stage` puts them under session s1, `applySelectedPatches` takes the
 * selected ones out and starts saving them, and `endsOf` waits for those saves and tells by field
 * whether they succeeded. The tests then compare the store, the stored document, the toasts and
 * what still waits. Folder, book and store are made anew for each test, so the helpers read the
 * shared variables only when they are called.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type BrimelDesktop,
  type CreativeFieldKey,
  creativeBriefSchema,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type FieldPatchSet,
  fieldEditsTo,
  type ProjectDocument,
  sceneGraphSchema,
  sceneNodeSchema,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { keepWaitingChapter } from "../../../../../packages/desktop-agent/src/chapter-candidates/waiting-chapters";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { rememberSessionProject } from "../../agent-panel/events/session-memory";
import { installProjectSubscription } from "../project/project-subscription";
import { useToastStore } from "../toasts";
import { createLatestFlush } from "../use-latest-flush";
import { savesOf } from "./pending-patches";
import { proposedIssues } from "./proposed-structure";

let home: string;
let path: string;
let book: ProjectDocument;
let window: StoreInMemory;
/**
 * A test may replace it to decide how a request ends.
 */
let applyPatch: BrimelDesktop["applyAgentFieldPatch"];

beforeEach(async () => {
  // The toasts live in a store of their own that outlasts a test, and several tests compare the
  // whole list of messages.
  useToastStore.setState({ toasts: [] });
  // The system's temporary folder can be a link. The resolved path keeps comparisons of paths from
  // failing over two names for one folder.
  home = realpathSync(mkdtempSync(join(tmpdir(), "pending-patches-")));
  path = join(home, "Documents", "Tessary", "长夜");
  book = makeSampleProject({ folder: path, chapters: 2, charactersPerChapter: 300 });
  // The wrapper looks `applyPatch` up at each call. Handing over the function itself would leave a
  // later replacement without effect.
  window = await startStoreInMemory(home, (desktop) => {
    applyPatch = desktop.applyAgentFieldPatch;
    return { applyAgentFieldPatch: (...args) => applyPatch(...args) };
  });
  installProjectSubscription(window.store);
  await state().openProject({ path, name: "长夜", type: "novel" });
  // Opening does not wait for the document, and the tests change fields at once, so the setup
  // waits until it is there.
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
});
afterEach(async () => {
  // The project is closed and the application has quit before their folder is removed.
  await state().closeProject();
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const stored = () => window.desktop.loadProjectDocument(path);
const messages = () => useToastStore.getState().toasts.map(({ message }) => message);

/**
 * Version 9 is high enough for a patch to pass as newer than the edits made here. Tests about
 * versions give their own.
 */
const patch = (field: FieldPatchEntry["field"], data: unknown, action: FieldPatchEntry["action"] = "set") => ({
  field,
  data,
  action,
  fieldVersion: 9,
  generatedBy: "test",
});
/** As tools propose the change from what is stored now. */
const change = (field: CreativeFieldKey, next: unknown) =>
  patch(field, fieldEditsTo(field, book[FIELD_TO_KEY[field]], next), "edit");
const waiting = () => state().pendingPatchBySession.s1?.patch.patches ?? [];
/**
 * `patch` sets no id, so it is read from the waiting patch. A place with no patch gives "", which
 * names none.
 */
const toggle = (place: number) => state().togglePatchSelection(waiting()[place]?.id ?? "", "s1");
const draft = (chapterId: string, content: string) =>
  patch("chapter_candidate", { chapterId, runId: "run", candidate: { content } });

/**
 * Patches already waiting for s1 stay beside the new ones, except a draft of the same chapter,
 * which the newer one replaces.
 */
function stage(...patches: FieldPatchEntry[]) {
  state().setPendingPatch("s1", { runId: "s1", createdAt: new Date().toISOString(), patches });
}

/**
 * A failed save resolves to false and does not reject, so one failure does not hide how the other
 * fields ended.
 */
async function endsOf(applied: FieldPatchSet | null) {
  if (!applied) throw new Error("Nothing was applied");
  const saves = [...savesOf(applied)].map(async ([field, saved]) => [field, await saved] as const);
  return Object.fromEntries(await Promise.all(saves));
}

it("writes what the author selected, and leaves the excluded waiting", async () => {
  // The calls below that name no session mean this one.
  window.store.setState({ agentSessionId: "s1" });
  const [chapter] = book.novel?.chapters ?? [];
  const outline = { main_goal: "寻灯" };
  stage(
    patch("outline", outline),
    patch("world_setting", { premise: "不要" }),
    patch("overview", { logline: "长夜行", tone: 7 }),
    patch("overview", { writing_style: "冷峻" }),
    draft(chapter?.id ?? "", "雨停了。"),
  );
  // Everything staged starts out selected, so this takes out world_setting alone.
  toggle(1);
  // The second argument names fields to pass over: the draft is selected, yet it waits on.
  const applied = state().applySelectedPatches(undefined, ["chapter_candidate"]);
  expect(applied?.patches.map(({ field }) => field)).toEqual(["outline", "overview", "overview"]);
  expect(waiting().map(({ field }) => field)).toEqual(["world_setting", "chapter_candidate"]);
  // Both overview patches end as one save. The tone 7 is no text and is left out without failing
  // it.
  expect(await endsOf(applied)).toEqual({ outline: true, overview: true });
  expect(state()).toMatchObject({
    creativeFields: { outline, world_setting: book.world_setting },
    fieldMetadata: { outline: { version: 9, source: "agent", stale: false } },
    currentProject: { logline: "长夜行", writingStyle: "冷峻" },
  });
  // The names differ by place: `outline` and `writingStyle` in the store are `outline_v2` and
  // `writing_style` in the document.
  expect(await stored()).toMatchObject({ outline_v2: outline, meta: { logline: "长夜行", writing_style: "冷峻" } });
  state().undoField();
  expect(state().creativeFields.outline).toEqual(book.outline_v2);

  // With no field passed over, the draft goes now. The excluded world_setting still waits, so the
  // next call finds nothing to apply and gives null.
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ chapter_candidate: true });
  expect(waiting().map(({ field }) => field)).toEqual(["world_setting"]);
  expect(readFileSync(join(path, chapter?.sections[0]?.content_file ?? ""), "utf8")).toContain("雨停了。");
  expect(state().applySelectedPatches()).toBeNull();
  expect(messages()).toEqual([]);
});

it.each(["a planned", "a new"])(
  "stores all accepted proposals of one turn in %s work, beside what the author wrote",
  async (work) => {
    // The new work has neither cards, scenes nor a brief, so the same proposals have to create
    // these fields. JSON can be written here because YAML reads it too.
    if (work === "a new") {
      await state().closeProject();
      path = join(home, "Documents", "Tessary", "新作");
      book = { meta: book.meta, storyboard: book.storyboard };
      mkdirSync(path);
      writeFileSync(join(path, "project.yaml"), JSON.stringify(book));
      await state().openProject({ path, name: "新作", type: "novel" });
      await expect.poll(() => state().projectDocumentHydrated).toBe(true);
    }
    const { asset_cards: cards = [], scene_graph, creative_brief, world_setting } = book;
    const card = (id: string) => ({ id, type: "prop", name: id });
    const graph = scene_graph ?? sceneGraphSchema.parse({});
    const scene = (id: string) => ({
      ...graph,
      nodes: [...graph.nodes, sceneNodeSchema.parse({ id, storyTime: 0, presentationOrder: { chapter: 0, pos: 0 } })],
    });
    const brief = creative_brief ?? creativeBriefSchema.parse({ rawRequirement: "" });
    // Each proposal is worked out from the same stored value and knows nothing of the others.
    // Stored as whole values, the last one would wipe out those before it.
    stage(
      change("asset_cards", [...cards, card("甲")]),
      change("asset_cards", [...cards, card("乙")]),
      change("asset_cards", [...cards, card("丙")]),
      change("scene_graph", scene("码头")),
      change("scene_graph", scene("灯塔")),
      change("creative_brief", { ...brief, genre: "武侠" }),
      change("creative_brief", { ...brief, genre_tags: ["群像"] }),
      change("world_setting", { ...world_setting, world_constitution: ["绝不飞升"] }),
    );
    // Written after the proposals were made and not awaited, so the accepted patches meet newer
    // values than they started from.
    state().updateField("asset_cards", [...cards, { ...card("手写"), summary: "作者的话" }]);
    state().updateField("creative_brief", { ...brief, rawRequirement: "写一座灯塔" });
    // Excludes the second card, 乙, which must be missing from the document below.
    toggle(1);
    const ends = await endsOf(state().applySelectedPatches("s1"));
    expect(ends).toEqual({ creative_brief: true, world_setting: true, asset_cards: true, scene_graph: true });
    expect(messages()).toEqual([]);

    const document = await stored();
    const added = document?.asset_cards?.slice(-3).map(({ id }) => id);
    // Sorted by character code, as the order of the author's card among the accepted ones is not
    // part of the test.
    expect(added?.sort()).toEqual(["丙", "手写", "甲"]);
    expect(document).toMatchObject({
      creative_brief: { genre: "武侠", genre_tags: ["群像"], rawRequirement: "写一座灯塔" },
      world_setting: { world_constitution: ["绝不飞升"] },
    });
    expect(document?.scene_graph?.nodes.slice(-2).map(({ id }) => id)).toEqual(["码头", "灯塔"]);
    expect(state().creativeFields).toMatchObject({
      asset_cards: document?.asset_cards,
      scene_graph: document?.scene_graph,
    });
    // One answer makes one undo step per field. The last step takes back both scenes at once,
    // while the three added cards stay.
    state().undoField();
    // Undoing is a change that has to be saved as well, so the document is read only afterwards.
    await state().whenFieldsSaved();
    expect((await stored())?.scene_graph?.nodes ?? []).toEqual(graph.nodes);
    expect((await stored())?.asset_cards).toHaveLength(cards.length + 3);
  },
);

it("keeps a draft that cannot be stored", async () => {
  const [first, second] = book.novel?.chapters ?? [];
  stage(draft(first?.id ?? "", "一稿"), draft(second?.id ?? "", "一稿"));
  const real = applyPatch;
  let fail: ((error: Error) => void) | undefined;
  // The request stays open until the test calls `fail`, which leaves time to stage a newer draft
  // meanwhile.
  applyPatch = () =>
    new Promise((_resolve, reject) => {
      fail = reject;
    });
  const applied = state().applySelectedPatches("s1");
  // Applied patches leave the waiting list at once, before anyone knows whether they can be
  // stored.
  expect(state().pendingPatchBySession).toEqual({});
  stage(draft(first?.id ?? "", "二稿"));
  // Nothing was awaited since applying, so the request must have gone out during that call for
  // `fail` to be set. Otherwise the save would never end.
  fail?.(new Error("disk full"));
  expect(await endsOf(applied)).toEqual({ chapter_candidate: false });
  expect(messages()).toEqual([expect.stringContaining("disk full")]);
  // Both drafts failed in one request, hence the single message. The second chapter's draft
  // returns, but the first chapter's old one must not push out the newer "二稿".
  expect(waiting().map(({ data }) => data)).toMatchObject([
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
  // Two scenes that cause each other form a circle, which the check of the structure reports as an
  // error.
  const circle = [
    { id: "e1", from: scene.id, to: next.id, type: "CAUSAL" },
    { id: "e2", from: next.id, to: scene.id, type: "CAUSAL" },
  ];
  const changed = { ...graph, nodes: [...graph.nodes, { ...scene, id: "new" }], edges: [...graph.edges, ...circle] };
  stage(change("scene_graph", changed));
  // Looks at the stored scenes together with the waiting patches, so it gives the errors the
  // author would accept.
  const errorsNow = () =>
    proposedIssues(state().creativeFields.scene_graph, waiting()).filter(({ severity }) => severity === "error");
  const errors = errorsNow();
  expect(errors).not.toEqual([]);
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ scene_graph: true });
  // Accepting writes the error's code into the overrides of the stored graph.
  const overrides = (await stored())?.scene_graph?.art_overrides;
  expect(overrides).toContainEqual(expect.objectContaining({ check: errors[0]?.code }));
  // Reading the highlight empties it, so a second call gives nothing. Only the added scene is
  // named, not those with new edges.
  expect(state().consumePendingStructureHighlight()).toEqual(["new"]);
  expect(state().consumePendingStructureHighlight()).toEqual([]);

  // Proposing the stored graph again brings no errors, although the circle is still in it: they
  // were accepted before.
  stage(patch("scene_graph", state().creativeFields.scene_graph));
  expect(errorsNow()).toEqual([]);
});

it("takes over what only the main process can work out", async () => {
  const before = state().creativeFields.world_setting;
  // Neither patch holds the resulting value. The merge names one entry of world_setting and must
  // leave the others, and the delete has no data at all.
  stage(patch("world_setting", { premise: "海岛" }, "merge"), patch("outline", undefined, "delete"));
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ world_setting: true, outline: true });
  // The key itself has to be gone, not merely its value.
  expect(state().creativeFields).not.toHaveProperty("outline");
  expect(state().creativeFields.world_setting).toEqual({ ...book.world_setting, premise: "海岛" });
  // Two fields were changed by one request, which makes two steps to undo.
  state().undoField();
  state().undoField();
  expect(state().creativeFields).toMatchObject({ world_setting: before, outline: book.outline_v2 });

  await state().whenFieldsSaved();
  state().toggleFieldLock("outline");
  // Version 20 lies above the 9 written earlier in this test, so the refusal comes from the lock
  // and not from an outdated version.
  stage({ ...patch("outline", undefined, "delete"), fieldVersion: 20 });
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ outline: false });
  expect(state().creativeFields.outline).toEqual(book.outline_v2);
});

it("puts what is accepted over what was typed just before, which is a step of its own", async () => {
  const outline = book.outline_v2;
  stage(change("outline", { ...outline, main_goal: "寻灯" }));
  const typing = createLatestFlush<string>((text) => state().updateField("outline", { ...outline, main_goal: text }));
  // The typed text is held and not stored by the test itself. Applying has to flush it first:
  // otherwise the undo below would bring back the stored goal and "寻父" would be lost.
  typing.hold("寻父");
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ outline: true });
  const goals = () => state().creativeFields.outline;
  expect(goals()).toMatchObject({ main_goal: "寻灯" });
  state().undoField();
  expect(goals()).toMatchObject({ main_goal: "寻父" });
});

it("has what no longer fits wait on, and says why", async () => {
  const [card, ...others] = book.asset_cards ?? [];
  // Version 0 is older than the author's edit of the outline below, so this patch is refused as
  // outdated.
  const older = { ...patch("outline", { main_goal: "旧" }), fieldVersion: 0 };
  // Worked out while the card still exists. The author then removes it, and the renaming has
  // nothing left to change.
  const renamed = change("asset_cards", [{ ...card, name: "改名" }, ...others]);
  state().updateField("outline", { main_goal: "新" });
  state().updateField("asset_cards", others);
  stage(older, renamed, patch("world_setting", { premise: "海岛" }));
  const ends = await endsOf(state().applySelectedPatches("s1"));
  // Fields of one request end separately: the two refusals do not hold back world_setting.
  expect(ends).toEqual({ outline: false, asset_cards: false, world_setting: true });
  expect(messages()).toEqual([expect.stringContaining("edited after"), expect.stringContaining("no longer there")]);
  expect(state().creativeFields).toMatchObject({ outline: { main_goal: "新" }, asset_cards: others });
  // What was refused is waiting again, while the stored world_setting patch is gone from the list.
  expect(waiting()).toMatchObject([older, renamed]);
});

it("keeps the patches of known conversations while another project is open", async () => {
  // Ties s1 to this book. The session "unknown" has no such tie, so its patch is dropped when the
  // project closes.
  rememberSessionProject("s1", path);
  stage(patch("outline", {}));
  state().setPendingPatch("unknown", { runId: "r", createdAt: "", patches: [patch("outline", {})] });
  await state().closeProject();
  expect(Object.keys(state().pendingPatchBySession)).toEqual(["s1"]);
  state().clearPendingPatchFor("s1");
  const { pendingPatchBySession } = state();
  state().setPendingPatch("s1", null);
  // Clearing a session without patches must keep the same object, or whatever watches it would be
  // told of a change that is none.
  expect(state().pendingPatchBySession).toBe(pendingPatchBySession);
});

it("leaves the written chapter of another book waiting, though its episode has the same id", async () => {
  // Both books use the id "ep-9". Matching drafts by chapter alone would let one book's draft
  // replace the other's.
  const chapter = (content: string) => ({ chapterId: "ep-9", episodeId: "ep-9", candidate: { content } });
  rememberSessionProject("other", join(home, "别的书"));
  state().setPendingPatch("other", {
    runId: "r",
    createdAt: "",
    patches: [patch("chapter_candidate", chapter("风停了。"))],
  });
  const data = { ...chapter("雨停了。"), runId: "run" };
  // Put down in the project's folder from the agent's side, so the store learns of it only by
  // loading.
  keepWaitingChapter(path, { sessionId: "s1", createdAt: new Date().toISOString(), data });
  await state().loadWaitingChapters();
  expect(Object.keys(state().pendingPatchBySession)).toEqual(["other", "s1"]);
});

it("offers written chapters again after a restart, until the author has decided on each", async () => {
  const [first, second] = book.novel?.chapters.map(({ id }) => id) ?? [];
  const offer = (sessionId: string, chapterId = "", content = "雨停了。") =>
    keepWaitingChapter(path, {
      sessionId,
      createdAt: new Date().toISOString(),
      data: { chapterId, runId: "run", candidate: { content } },
    });
  const waitingBySession = () =>
    Object.entries(state().pendingPatchBySession).map(([sessionId, { patch }]) => [sessionId, patch.patches.length]);
  // Closing keeps the patches of known sessions in memory. Emptying them by hand imitates a
  // restart: what waits afterwards was read from the project.
  const reopen = async () => {
    await state().closeProject();
    window.store.setState({ pendingPatchBySession: {} });
    await state().openProject({ path, name: "长夜", type: "novel" });
    await expect.poll(() => state().projectDocumentHydrated).toBe(true);
  };
  // Two drafts of one chapter in one session count once, as the later takes the place of the
  // earlier.
  offer("s1", first, "旧的一稿。");
  offer("s1", first);
  offer("s2", second);
  await reopen();
  // Asked repeatedly, because the drafts can arrive after the document is there.
  await expect.poll(waitingBySession).toEqual([
    ["s1", 1],
    ["s2", 1],
  ]);

  stage(patch("outline", { main_goal: "寻灯" }));
  // The fields named here are spared: the outline is rejected and the draft waits on, which leaves
  // one patch for s1.
  state().rejectPatches("s1", ["chapter_candidate"]);
  expect(waitingBySession()).toEqual([
    ["s1", 1],
    ["s2", 1],
  ]);
  expect(await endsOf(state().applySelectedPatches("s1"))).toEqual({ chapter_candidate: true });
  await reopen();
  // The accepted draft does not return after the restart, and the undecided one of s2 does.
  await expect.poll(waitingBySession).toEqual([["s2", 1]]);
  // An empty list spares nothing. The call does not wait for the removal from the project, so the
  // list is asked for until it is empty.
  state().rejectPatches("s2", []);
  await expect.poll(() => window.desktop.listWaitingChapters(path)).toEqual([]);
});

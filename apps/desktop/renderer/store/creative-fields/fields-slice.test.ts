/*
 * Tests the store's creative fields from both ends: what the window shows at once in its state,
 * and what the project document holds once the saves are answered. A store is started for each
 * test on a temporary directory, with three desktop calls routed through `changed`, so that a test
 * can refuse, delay or falsify them while it runs. Projects are made through the desktop and then
 * opened in the store. Writes through `window.desktop` or straight into project.yaml play the
 * other writers, of whom the window learns by a refresh, by a save's answer or at the next
 * opening.
 */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { registerEditorContentFlush } from "../file-tabs/editor-flush";
import type { ProjectRecord } from "../project/project-record";
import { installProjectSubscription } from "../project/project-subscription";
import { refreshProjectDocument } from "../project/refresh-document";
import { useToastStore } from "../toasts";

let home: string;
/**
 * Some tests end the application and assign a newly started one here, so helpers and tests read it
 * afresh instead of holding on to a store.
 */
let window: StoreInMemory;
/** Members that a test lays over the desktop API. */
let changed: {
  -readonly [Member in "syncField" | "toggleFieldLock" | "loadProjectDocument"]?: BrimelDesktop[Member];
};

beforeEach(async () => {
  useToastStore.setState({ toasts: [] });
  home = realpathSync(mkdtempSync(join(tmpdir(), "fields-slice-")));
  changed = {};
  // The wrappers look `changed` up at the time of the call, not when the store starts. A test can
  // therefore lay a member over the API, or lift it again, in the middle of a run.
  window = await startStoreInMemory(home, (desktop) => ({
    syncField: (...args) => (changed.syncField ?? desktop.syncField)(...args),
    toggleFieldLock: (...args) => (changed.toggleFieldLock ?? desktop.toggleFieldLock)(...args),
    loadProjectDocument: (path) => (changed.loadProjectDocument ?? desktop.loadProjectDocument)(path),
  }));
  installProjectSubscription(window.store);
});
afterEach(async () => {
  // Lifted before the project is closed, since closing waits for saves and would otherwise meet a
  // refusal that a test has left behind. The directory goes last, when the application that works
  // in it has ended.
  changed = {};
  await state().closeProject();
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const messages = () => useToastStore.getState().toasts.map(({ message }) => message);

/**
 * The setting is written by the desktop before the window opens the project. It therefore arrives
 * at version 1 and without a step to undo, so a test's undo stack holds the test's own edits.
 */
async function makeProject(name: string, world_setting?: object): Promise<ProjectRecord> {
  const path = await window.desktop.createProjectDirectory(undefined, name);
  await window.desktop.ensureProjectDocument(path, { name });
  if (world_setting) await window.desktop.syncField(path, "world_setting", world_setting);
  return { path, name, type: "novel" };
}

/**
 * `openProject` can resolve before the document has been read, and until then fields refuse edits.
 * Tests that need this early state call `openProject` themselves.
 */
async function open(project: ProjectRecord) {
  await state().openProject(project);
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
}

/**
 * Reads the document anew, so an expectation on it does not rest on what the window shows. Null
 * becomes an error, because a document that is not there could otherwise pass for one without the
 * field.
 */
const stored = async () => {
  const document = await window.desktop.loadProjectDocument(state().currentProject?.path ?? "");
  if (!document) throw new Error("There is no document");
  return document;
};

function textsInHistory({ path }: ProjectRecord): string {
  // Here project.yaml is the name of a directory, with one file for each former text of the
  // document.
  const versions = join(path, ".brimel", "history", "project.yaml");
  return readdirSync(versions)
    .map((name) => readFileSync(join(versions, name), "utf8"))
    .join();
}

it("sends each edit, and takes the last ones back in any field", async () => {
  await open(await makeProject("长夜"));
  // Nothing has been edited yet, so this must pass without a write. A write would also raise a
  // version above the 1 that is expected below.
  state().undoField();
  state().updateField("outline", { main_goal: "寻灯" });
  state().updateField("world_setting", { premise: "边城" });
  // Both versions go from 0 to 1 by their own edit. The later write of world_setting marks the
  // outline as stale, because it builds on that field, but does not raise its version.
  expect(state().fieldMetadata).toMatchObject({
    world_setting: { version: 1, source: "user", stale: false },
    outline: { version: 1, stale: true },
  });
  expect(await state().whenFieldsSaved()).toEqual([]);
  const { outline_v2, world_setting, field_metadata } = await stored();
  expect([outline_v2, world_setting]).toMatchObject([{ main_goal: "寻灯" }, { premise: "边城" }]);
  expect(field_metadata).toMatchObject(state().fieldMetadata);

  // Undo crosses fields: the last change was in world_setting, which had no value before. The step
  // writes undefined, and that removes the key from the state and from the document.
  state().undoField();
  expect(state().creativeFields).toEqual({ outline: expect.objectContaining({ main_goal: "寻灯" }) });
  await state().whenFieldsSaved();
  expect(await stored()).not.toHaveProperty("world_setting");
  // The redo brings world_setting back, and the two undos then remove it and the outline. This
  // leaves nothing to undo and two steps to redo, which the next new edit discards.
  state().redoField();
  state().undoField();
  state().undoField();
  expect(state().creativeFields).toEqual({});
  expect([state().canUndoField(), state().canRedoField()]).toEqual([false, true]);
  state().updateField("outline", { main_goal: "灭灯" });
  expect(state().canRedoField()).toBe(false);

  // The edits write "0" to "30", and thirty undos lead from "30" back to "0". The thirty-first
  // finds no step: the history holds thirty, so the value from before the loop is out of reach.
  for (let edit = 0; edit < 31; edit++) state().updateField("outline", { main_goal: `${edit}` });
  for (let step = 0; step < 31; step++) state().undoField();
  expect(state().creativeFields.outline).toEqual({ main_goal: "0" });
  expect(await state().whenFieldsSaved()).toEqual([]);
  expect((await stored()).outline_v2).toMatchObject({ main_goal: "0" });
  expect(messages()).toEqual([]);
});

it("takes back first what was typed last, though it waits for a pause of the keys", async () => {
  await open(await makeProject("长夜"));
  state().updateField("outline", { main_goal: "寻灯" });
  // Stands in for an editor that still holds typed text. `undoField` flushes first, so this edit
  // becomes the last step and is the one taken back. It unregisters itself, because a second flush
  // in `redoField` would store a new edit and so end what can be made again.
  const stop = registerEditorContentFlush(() => {
    stop();
    state().updateField("world_setting", { premise: "边城" });
  });
  state().undoField();
  expect(state().creativeFields).toEqual({ outline: { main_goal: "寻灯" } });
  state().redoField();
  expect(state().creativeFields).toMatchObject({ world_setting: { premise: "边城" } });
  await state().whenFieldsSaved();
});

it("keeps edits that a document on its way cannot know, and the objects of what did not change", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  await open(project);
  const { world_setting } = state().creativeFields;
  await window.desktop.syncField(project.path, "outline", { main_goal: "统筹写的" });

  const load = window.desktop.loadProjectDocument;
  changed.loadProjectDocument = async (path) => {
    // Lifted first, so that this load and later ones take the ordinary way. The document is read
    // before the edit below is made and saved, so it arrives without the brief although the brief
    // is already on the disk.
    changed = {};
    const document = await load(path);
    state().updateField("creative_brief", { core_idea: "刚打的" });
    await state().whenFieldsSaved();
    return document;
  };
  await refreshProjectDocument(window.store, project.path, { hydrate: false });
  expect(state().creativeFields).toMatchObject({
    outline: { main_goal: "统筹写的" },
    creative_brief: { core_idea: "刚打的" },
  });
  // Compared by identity, not by content: a field that a refresh leaves as it was keeps its
  // object.
  expect(state().creativeFields.world_setting).toBe(world_setting);
  // The loaded document has no metadata for the brief. The field is newer than the request, so its
  // metadata is kept from the window together with its value.
  expect(state().fieldMetadata.creative_brief?.version).toBe(1);
});

it("takes back and saves the author's own changes alone, whoever else writes the field", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  await open(project);
  const card = (id: string) => ({ id, type: "character", name: id });
  const names = (cards: unknown) => (cards as { name: string }[]).map(({ name }) => name);
  state().updateField("asset_cards", [card("甲")]);
  state().updateField("world_setting", { ...(state().creativeFields.world_setting as object), premise: "海岛" });
  await state().whenFieldsSaved();

  // The agent's cards are on the disk, and the window does not know them yet.
  await window.desktop.syncField(project.path, "asset_cards", [card("甲"), card("乙"), card("丙")]);
  // The window still takes [甲] for the stored list. What it sends must count as "add 丁" and then
  // "rename 甲", for if the whole list were written, 乙 and 丙 would be lost.
  state().updateField("asset_cards", [card("甲"), card("丁")]);
  state().updateField("asset_cards", [{ ...card("甲"), name: "老甲" }, card("丁")]);
  await state().whenFieldsSaved();
  // The author's cards keep their order and the agent's follow. The save's answer brings the
  // agent's cards into the window too, without a refresh.
  expect(names((await stored()).asset_cards)).toEqual(["老甲", "丁", "乙", "丙"]);
  expect(names(state().creativeFields.asset_cards)).toEqual(["老甲", "丁", "乙", "丙"]);

  // The four steps are, from the last: the new name, 丁, the premise and 甲. Taking them back leaves
  // the agent's two cards, although no step of the author ever contained them.
  for (let step = 0; step < 4; step++) state().undoField();
  await state().whenFieldsSaved();
  expect(names((await stored()).asset_cards)).toEqual(["乙", "丙"]);
  expect((await stored()).world_setting).toMatchObject({ premise: "边城" });
  for (let step = 0; step < 4; step++) state().redoField();
  await state().whenFieldsSaved();
  // Sorted, because a card that is made again need not return to its former place among the
  // others.
  expect(names((await stored()).asset_cards).sort()).toEqual(["丁", "丙", "乙", "老甲"]);
  expect((await stored()).world_setting).toMatchObject({ premise: "海岛" });
  expect(messages()).toEqual([]);
});

it("has the plan that was saved here last when its file is gone at the next start", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  await window.desktop.gitCreateNode(project.path, "初稿");
  const startWithoutPlan = async () => {
    // The application ends before the file is deleted, so the loss falls between two runs and no
    // running process can notice it.
    window.application.quit();
    rmSync(join(project.path, "project.yaml"));
    // Started without the wrappers, so `changed` has no effect on this store. It also needs a
    // project subscription of its own, as the earlier one belongs to the former store.
    window = await startStoreInMemory(home);
    installProjectSubscription(window.store);
    useToastStore.setState({ toasts: [] });
  };

  await window.desktop.syncField(project.path, "outline", { main_goal: "寻灯" });
  await startWithoutPlan();
  // The version was made before the outline was written, and the file with the outline is gone.
  // Finding 寻灯 in the history shows that the restore first secured the plan that was last saved
  // here.
  const [version] = await window.desktop.gitLog(project.path);
  await window.desktop.gitRestoreVersion(project.path, version?.oid ?? "", "恢复");
  expect(textsInHistory(project)).toContain("寻灯");

  await window.desktop.syncField(project.path, "outline", { main_goal: "灭灯" });
  await window.desktop.writeFile(join(project.path, "001.md"), "雨停了。");
  await startWithoutPlan();
  await open(project);
  // The opening succeeds with the plan from the version, and the later outline is offered in a
  // message. It comes back when the message's action is called, not by itself.
  await expect.poll(messages).toEqual([expect.stringContaining("without your latest changes in")]);
  useToastStore.getState().toasts[0]?.action?.onClick();
  expect(await state().whenFieldsSaved()).toEqual([]);
  expect(await stored()).toMatchObject({ outline_v2: { main_goal: "灭灯" }, world_setting: { premise: "边城" } });
});

it("says what another program has replaced of the author's latest steps, and puts it back at their word", async () => {
  const project = await makeProject("长夜", { premise: "边城里有很多盏灯。".repeat(100) });
  await open(project);
  const file = join(project.path, "project.yaml");
  // Taken before the author's edits, so writing it back later undoes all of them at once, as a
  // program with an old copy would.
  const older = readFileSync(file);
  const card = { id: "甲", type: "character", name: "甲" };
  state().updateField("asset_cards", [card]);
  state().updateField("world_setting", { premise: "海岛" });
  state().updateField("world_setting", { premise: "海岛上没有灯" });
  await state().whenFieldsSaved();
  const refresh = () => refreshProjectDocument(window.store, project.path, { hydrate: false });
  // The author's latest step added 上没有灯 to 海岛. Another writer changes the first character alone,
  // so the added words still stand and there is no loss to report.
  await window.desktop.syncField(project.path, "world_setting", { premise: "孤岛上没有灯" });
  await refresh();
  expect(messages()).toEqual([]);
  state().undoField();
  state().redoField();
  await state().whenFieldsSaved();

  writeFileSync(file, older);
  await refresh();
  expect(state().creativeFields.asset_cards).toBeUndefined();
  // One message names both fields. Its action puts back the card and the premise together.
  expect(messages()).toEqual([expect.stringContaining("Assets, World")]);
  useToastStore.getState().toasts[0]?.action?.onClick();
  await state().whenFieldsSaved();
  expect(await stored()).toMatchObject({ asset_cards: [card], world_setting: { premise: "海岛上没有灯" } });

  // Somebody goes on writing behind the author's words.
  useToastStore.setState({ toasts: [] });
  // The author's words are all still there, with more text after them. That counts as going on
  // with their work, not as replacing it.
  writeFileSync(file, readFileSync(file, "utf8").replace("海岛上没有灯", "海岛上没有灯，只有雾"));
  await refresh();
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "海岛上没有灯，只有雾" });
  expect(messages()).toEqual([]);

  // Another text can hold the author's last letter by chance.
  const setting = state().creativeFields.world_setting as object;
  state().updateField("world_setting", { ...setting, premise: "海岛上没有灯，只有雾了" });
  await state().whenFieldsSaved();
  // The author's last step added the single character 了, and the new text happens to end in 了 as
  // well. Finding it there must not count as finding the step.
  writeFileSync(file, readFileSync(file, "utf8").replace("海岛上没有灯，只有雾了", "港口的人都走了"));
  await refresh();
  // Were there no message, the optional call would do nothing and the expectation below would
  // fail, so this also checks that the loss was noticed.
  useToastStore.getState().toasts[0]?.action?.onClick();
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "海岛上没有灯，只有雾了" });
});

it("brings back the card in which the author writes while others delete it, and says so", async () => {
  const project = await makeProject("长夜");
  await open(project);
  window.store.setState({ resolvedLocale: "zh-CN" });
  const card = (id: string, name = id) => ({ id, type: "character", name });
  const all = [card("甲"), card("乙"), card("丙")];
  state().updateField("asset_cards", all);
  await state().whenFieldsSaved();
  const names = (cards: unknown) => (cards as { name: string }[]).map(({ name }) => name);

  // Sent before the window hears of it.
  await window.desktop.syncField(project.path, "asset_cards", [card("甲"), card("丙")]);
  // The window sends a change to 乙, which the disk no longer has. The card returns between 甲 and
  // 丙, where the author sees it, and not at the end.
  state().updateField("asset_cards", all.with(1, card("乙", "乙一")));
  await state().whenFieldsSaved();
  expect(names((await stored()).asset_cards)).toEqual(["甲", "乙一", "丙"]);

  // Still held by the card's form when the window reads the document again.
  const type = (name: string) => {
    // The flush replaces the card at index 1 of whatever list is shown at that moment. If the list
    // without 乙 were taken over first, index 1 would be 丙, and the text would overwrite the wrong
    // card. So the store must flush before it takes over a document or an answer.
    const stop = registerEditorContentFlush(() => {
      stop();
      const cards = state().creativeFields.asset_cards as object[];
      state().updateField("asset_cards", cards.with(1, card("乙", name)));
    });
  };
  type("乙二");
  await window.desktop.syncField(project.path, "asset_cards", [card("甲"), card("丙")]);
  await refreshProjectDocument(window.store, project.path, { hydrate: false });
  await state().whenFieldsSaved();
  expect(names((await stored()).asset_cards)).toEqual(["甲", "乙二", "丙"]);

  // Or when another card's save tells of it.
  await window.desktop.syncField(project.path, "asset_cards", [card("甲"), card("丙")]);
  // The edit concerns 丙, but the answer to its save reveals that 乙 is gone while text for 乙 is
  // still held by the form.
  state().updateField("asset_cards", (state().creativeFields.asset_cards as object[]).with(2, card("丙", "丙一")));
  type("乙三");
  await state().whenFieldsSaved();
  expect(names((await stored()).asset_cards)).toEqual(["甲", "乙三", "丙一"]);
  expect(names(state().creativeFields.asset_cards)).toEqual(["甲", "乙三", "丙一"]);
  expect(messages()).toEqual(
    ["乙一", "乙二", "乙三"].map((name) => `「资产卡 · ${name}」被别处删除时你正在写，已连同你的文字放回原处。`),
  );
});

it("leaves a locked field alone; a lock that failed is taken back", async () => {
  window.store.setState({ resolvedLocale: "zh-CN" });
  const project = await makeProject("长夜", { premise: "边城" });
  await open(project);
  state().toggleFieldLock("world_setting");
  // The lock shows before its save is answered, and it leaves the version as it was, since the
  // value has not changed.
  expect(state().fieldMetadata.world_setting).toMatchObject({ locked: true, version: 1 });
  await state().whenFieldsSaved();
  state().updateField("world_setting", { premise: "无人看见" });
  expect(messages()).toEqual(["「世设」已锁定，请先解锁。"]);
  expect(state()).toMatchObject({ creativeFields: { world_setting: { premise: "边城" } }, fieldUndoStack: [] });

  // The message opens the lock: no page of the field has one.
  for (let click = 0; click < 2; click++) useToastStore.getState().toasts[0]?.action?.onClick();
  expect(state().fieldMetadata.world_setting).toMatchObject({ locked: false });
  await state().whenFieldsSaved();

  // Locked by somebody else, which the window has not heard of.
  await window.desktop.toggleFieldLock(project.path, "world_setting");
  // The window accepts both edits, as it knows of no lock. The document's refusal takes them back,
  // moves them to the steps that can be made again, and has the document read anew, which shows
  // the lock.
  state().updateField("world_setting", { premise: "海岛" });
  state().updateField("world_setting", { premise: "海岛", era: "雾年" });
  await state().whenFieldsSaved();
  expect(messages().at(-1)).toBe("「世设」已锁定，请先解锁。");
  await expect.poll(() => state().fieldMetadata.world_setting?.locked).toBe(true);
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "边城" });
  expect((await stored()).world_setting).toMatchObject({ premise: "边城" });
  state().toggleFieldLock("world_setting");
  // Two redos for the two refused edits: the first brings the premise 海岛, the second adds the era.
  for (let step = 0; step < 2; step++) state().redoField();
  expect(await state().whenFieldsSaved()).toEqual([]);
  expect((await stored()).world_setting).toMatchObject({ premise: "海岛", era: "雾年" });

  changed.toggleFieldLock = async () => {
    throw new Error("disk full");
  };
  state().toggleFieldLock("world_setting");
  // Read straight after the toggle, while the save is still under way. The failure then sets the
  // lock back to what it was before.
  expect(state().fieldMetadata.world_setting?.locked).toBe(true);
  await state().whenFieldsSaved();
  await expect.poll(() => state().fieldMetadata.world_setting?.locked).toBe(false);
  expect(messages()).toHaveLength(3);
});

it("keeps what a full disk refuses until there is room, and does not leave the project before", async () => {
  const [project, next] = [await makeProject("长夜", { premise: "边城" }), await makeProject("晴日")];
  await open(project);
  changed.syncField = async () => {
    throw new Error("ENOSPC: no space left on device, write");
  };
  state().updateField("world_setting", { premise: "海岛" });
  await state().whenFieldsSaved();
  const file = join(project.path, "project.yaml");
  // Written straight into the file while the author's premise is unsaved. The refresh takes over
  // the new logline but keeps 海岛 in the window, for an unwritten edit must not give way to a
  // document that never received it.
  writeFileSync(file, readFileSync(file, "utf8").replace("边城", "沙漠"));
  await window.desktop.saveProjectMeta(project.path, { logline: "领航人写的" });
  await refreshProjectDocument(window.store, project.path, { hydrate: false });
  expect(state()).toMatchObject({ currentProject: { logline: "领航人写的" } });
  expect(state().creativeFields.world_setting).toEqual({ premise: "海岛" });
  // Leaving would lose the edit, so the project stays open and the error names the field.
  expect(await state().openProject(next)).toMatchObject({ opened: false, error: "World" });
  expect(messages()).toHaveLength(1);

  changed = {};
  // Opening the next project sends the unwritten edit again, and now it succeeds. The 沙漠 that it
  // overwrites goes to the history.
  expect(await state().openProject(next)).toMatchObject({ opened: true });
  expect((await window.desktop.loadProjectDocument(project.path))?.world_setting).toMatchObject({ premise: "海岛" });
  expect(textsInHistory(project)).toContain("沙漠");
});

it("brings back what a full disk has refused, although the window ended without a word", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  await open(project);
  changed.syncField = async () => {
    throw new Error("ENOSPC: no space left on device, write");
  };
  state().updateField("world_setting", { premise: "海岛" });
  state().updateField("outline", { main_goal: "寻灯" });
  await state().whenFieldsSaved();
  // Waits until the refused edits are stored for the next opening. The state is then emptied
  // directly, because `closeProject` would first deal with the unwritten fields, and this window
  // is to end without that.
  expect((await state().keptFields()).sort()).toEqual(["outline", "world_setting"]);
  window.store.setState({ currentProject: null, projectDocumentHydrated: false });

  changed = {};
  // The other writer adds an era and leaves the premise at 边城. The kept edit was made on that same
  // premise, so it applies without a conflict and the era survives beside it.
  await window.desktop.syncField(project.path, "world_setting", { premise: "边城", era: "雾年" });
  await open(project);
  await expect.poll(() => state().creativeFields.outline).toMatchObject({ main_goal: "寻灯" });
  expect(await state().whenFieldsSaved()).toEqual([]);
  const { world_setting, outline_v2 } = await stored();
  expect([world_setting, outline_v2]).toMatchObject([{ premise: "海岛", era: "雾年" }, { main_goal: "寻灯" }]);
  await expect.poll(() => window.desktop.listUnsavedTexts(project.path)).toEqual([]);
  expect(state().openFiles).toEqual([]);
});

it("leaves standing what was written elsewhere since a full disk has refused the author's words, and offers these", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  const cards = ["灯", "船"].map((id) => ({ id, type: "prop", name: id }));
  await window.desktop.syncField(project.path, "asset_cards", cards);
  await open(project);
  changed.syncField = async () => {
    throw new Error("ENOSPC: no space left on device, write");
  };
  state().updateField("world_setting", { premise: "海岛", era: "雾年" });
  state().updateField("asset_cards", [{ ...cards[0], name: "不灭的灯" }, cards[1]]);
  await state().whenFieldsSaved();
  await state().keptFields();
  window.store.setState({ currentProject: null, projectDocumentHydrated: false });

  changed = {};
  // Both sides have now changed the premise 边城, to 海岛 and to 沙漠, so the one on the disk stands.
  // The era was added by the author alone and is merged in.
  await window.desktop.syncField(project.path, "world_setting", { premise: "沙漠" });
  // The card 灯 is deleted here while a new name for it is kept. The card comes back with that
  // name, so nothing of the author's is replaced and the message names World alone.
  await window.desktop.syncField(project.path, "asset_cards", [cards[1]]);
  useToastStore.setState({ toasts: [] });
  await open(project);
  await state().whenFieldsSaved();
  expect(await stored()).toMatchObject({
    world_setting: { premise: "沙漠", era: "雾年" },
    asset_cards: [{ name: "不灭的灯" }, { name: "船" }],
  });
  // The premise that had to give way is also stored in the history, so it can be found without the
  // message.
  expect(textsInHistory(project)).toContain("海岛");
  expect(messages()).toEqual(["Another program has replaced project.yaml, without your latest changes in World."]);
  useToastStore.getState().toasts[0]?.action?.onClick();
  await state().whenFieldsSaved();
  expect((await stored()).world_setting).toMatchObject({ premise: "海岛", era: "雾年" });
});

it("offers what was planned here last when an older plan lies in its place after a start", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  const file = join(project.path, "project.yaml");
  const older = readFileSync(file);
  await open(project);
  state().updateField("world_setting", { premise: "海岛", era: "雾年" });
  await state().whenFieldsSaved();
  window.application.quit();
  // The old file is laid in place between two runs, so the window has no steps by which to notice
  // it. What was last saved here must tell, and it is offered while the older plan stays.
  writeFileSync(file, older);

  useToastStore.setState({ toasts: [] });
  window = await startStoreInMemory(home);
  installProjectSubscription(window.store);
  await open(project);
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "边城" });
  await expect.poll(messages).toHaveLength(1);
  useToastStore.getState().toasts[0]?.action?.onClick();
  await state().whenFieldsSaved();
  expect((await stored()).world_setting).toMatchObject({ premise: "海岛", era: "雾年" });
});

it("keeps what a full disk has refused through every further refusal, lock and change of project, and then lets go of it", async () => {
  const [project, next] = [await makeProject("长夜", { premise: "边城" }), await makeProject("晴日")];
  const refuse = async () => {
    throw new Error("ENOSPC: no space left on device, write");
  };
  const leave = () => window.store.setState({ currentProject: null, projectDocumentHydrated: false });
  const kept = async () => (await window.desktop.listUnsavedTexts(project.path)).map(({ text }) => text).join();
  await open(project);
  changed.syncField = refuse;
  state().updateField("world_setting", { premise: "海岛" });
  await state().whenFieldsSaved();
  await state().keptFields();
  leave();

  // The disk is still full, and the author goes on at once, up to another project.
  await state().openProject(project);
  await expect.poll(() => state().creativeFields.world_setting).toBeDefined();
  state().updateField("outline", { main_goal: "寻灯" });
  await expect.poll(() => state().projectDocumentHydrated).toBe(true);
  await state().whenFieldsSaved();
  expect(await state().keptFields()).toHaveLength(2);
  leave();
  await open(project);
  await state().whenFieldsSaved();
  state().updateField("outline", { main_goal: "灭灯" });
  // The project changes before the save is answered. The refusal arrives while another project is
  // open and must still be kept for the one in which the edit was made.
  window.store.setState({ currentProject: next });
  await expect.poll(kept).toMatch(/海岛.*灭灯|灭灯.*海岛/);
  expect(await window.desktop.listUnsavedTexts(next.path)).toEqual([]);

  changed = {};
  // The disk has room again, but the field is locked. The outline can be written and its kept text
  // is let go, while the premise has to wait for the lock.
  await window.desktop.toggleFieldLock(project.path, "world_setting");
  await open(project);
  await state().whenFieldsSaved();
  await state().saveUnwrittenFields();
  expect(await stored()).toMatchObject({ world_setting: { premise: "边城" }, outline_v2: { main_goal: "灭灯" } });
  await expect.poll(kept).not.toContain("灭灯");
  expect(await kept()).toContain("海岛");

  // Unlocking brings the kept edits back once it is saved. Only when they are written may the last
  // kept text go.
  state().toggleFieldLock("world_setting");
  await expect.poll(async () => (await stored()).world_setting).toMatchObject({ premise: "海岛" });
  await expect.poll(kept).toBe("");
});

it("writes nothing into a project whose document it has not read", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  let isHeld = true;
  const load = window.desktop.loadProjectDocument;
  changed.loadProjectDocument = (path) => {
    // Null stands for a document that cannot be read yet. The overlay lifts itself at the first
    // load after `isHeld` is cleared, and the test calls no refresh, so the store has to try again
    // by itself.
    if (isHeld) return Promise.resolve(null);
    changed = {};
    return load(path);
  };
  await state().openProject(project);
  // Without the document's value, an edit would overwrite a plan that the author has not seen.
  // Both the edit and the lock are refused, with a message for each and no step to undo.
  state().updateField("world_setting", { premise: "空" });
  state().toggleFieldLock("world_setting");
  expect(state()).toMatchObject({ creativeFields: {}, fieldMetadata: {}, fieldUndoStack: [] });
  expect(messages()).toHaveLength(2);
  isHeld = false;
  await expect.poll(() => state().creativeFields.world_setting, { timeout: 5000 }).toMatchObject({ premise: "边城" });
});

it("shows an author who comes back at once what they have just planned", async () => {
  const project = await makeProject("长夜", { premise: "边城" });
  await open(project);
  let letGo = (): void => undefined;
  // The executor runs at once, so `letGo` is the real resolver before anything can call it.
  const isFree = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // Another program holds the document.
  changed.syncField = async (...request) => {
    await isFree;
    return window.desktop.syncField(...request);
  };
  state().updateField("world_setting", { premise: "海岛" });
  expect(await state().closeProject()).toMatchObject({ closed: true });
  await state().openProject(project);
  // Lifted while the save still waits, so that the held request goes through without being held
  // again. Its release comes later, when the project is already opening for the second time.
  changed = {};
  setTimeout(letGo, 200);
  await expect.poll(() => state().projectDocumentHydrated).toBe(true);
  // Checked without polling: the document may not count as read until the earlier save is
  // answered, or the author would first see the old premise.
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "海岛" });
});

it("leaves nothing of one project in the next", async () => {
  const [first, second] = [await makeProject("长夜"), await makeProject("晴日", { premise: "海岛" })];
  await open(first);
  const sync = window.desktop.syncField;
  let release: (() => void) | undefined;
  // `release` is set when the store calls this, so it belongs to the first project's save, which
  // stays unanswered during the change of project.
  changed.syncField = async (...args) => {
    await new Promise<void>((resolve) => {
      release = resolve;
    });
    return sync(...args);
  };
  state().updateField("world_setting", { premise: "边城" });
  state().setOutlineFocusTarget({ section: "core" });
  const saved = state().whenFieldsSaved();
  await state().openProject(second);
  // Checked before the second document has arrived: the fields, steps and focus of the first
  // project must be gone already, not merely replaced later.
  expect(state()).toMatchObject({ creativeFields: {}, fieldUndoStack: [], outlineFocusTarget: null });
  await expect.poll(() => state().creativeFields.world_setting).toMatchObject({ premise: "海岛" });
  changed = {};
  // The answer now arrives while the second project is open. It must complete the first project's
  // document and leave the setting shown here alone.
  release?.();
  await saved;
  expect((await window.desktop.loadProjectDocument(first.path))?.world_setting).toMatchObject({ premise: "边城" });
  expect(state().creativeFields.world_setting).toMatchObject({ premise: "海岛" });
});

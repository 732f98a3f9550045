/*
 * Runs the materials slice inside a whole app store, over a desktop whose answers the tests
 * release by hand. That lets them answer requests out of order, or after the author has moved to
 * another material or project, and then check which answers reach the state. Everything goes
 * through the store's own actions, and the recorded requests show what was asked and how often.
 */
import type {
  BrimelDesktop,
  MaterialChangedEvent,
  MaterialDetail,
  MaterialImportReply,
  MaterialLane,
  MaterialSummary,
  MaterialUpdateReply,
} from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { runProjectResets } from "../project-reset";

beforeEach(installLocalStorage);

/**
 * Each call makes a new store with its own request recorders, so the asked indexes start at 0 in
 * each test.
 */
function openWindow() {
  const lists = answeredLater<[MaterialLane], MaterialSummary[]>();
  const details = answeredLater<[{ materialId: string }], MaterialDetail | null>();
  const updates = answeredLater<[unknown], MaterialUpdateReply>();
  const imports = answeredLater<[unknown], MaterialImportReply>();
  const store = createAppStore({
    listAgentSessions: async () => ({ sessions: [] }),
    listMaterials: lists.request,
    getMaterial: details.request,
    updateMaterialName: updates.request,
    importMaterials: imports.request,
  } as unknown as BrimelDesktop);
  // The project is set before the resets run, so whatever they do already meets the new project.
  const open = (projectId: string) => {
    store.setState({ currentProject: { path: `/书/${projectId}`, name: projectId, type: "novel", projectId } });
    runProjectResets();
  };
  // handleMaterialChanged drops events while another page is active, so the import test would
  // count nothing without this.
  store.setState({ activePage: "materials" });
  return { state: store.getState, open, lists, details, updates, imports };
}

/**
 * Holds just the id, which is the part that the slice compares.
 */
const material = (materialId: string) => ({ material: { materialId } }) as MaterialDetail;
const rows = (...names: string[]) => names.map((name) => ({ name }) as MaterialSummary);
const imported: MaterialChangedEvent = { scope: "project", projectId: "1", reason: "imported", materialId: "a" };

it("lists the lane that is shown, and nothing for a project lane without a project", async () => {
  const { state, open, lists } = openWindow();
  // The scope starts as project and no project is open, so there is no lane and no request goes
  // out.
  await state().loadMaterialsList();
  expect(lists.asked).toEqual([]);
  open("1");
  void state().loadMaterialsList();
  // Changing the scope starts the second load by itself.
  state().setMaterialsScope("global");
  expect(lists.asked.map(({ args }) => args[0])).toEqual([{ scope: "project", projectId: "1" }, { scope: "global" }]);
  // The newer request is answered first. The project's late answer must then leave the global list
  // and its key as they are.
  await lists.asked[1]?.answer(rows("写作课"));
  await lists.asked[0]?.answer(rows("采访"));
  expect(state()).toMatchObject({ materialsList: [{ name: "写作课" }], materialsListLoadedFor: "global:" });
});

it("never opens a material again that the author left while its name was saved", async () => {
  const { state, open, details, updates } = openWindow();
  open("1");
  void state().loadMaterialDetail("a");
  await details.asked[0]?.answer(material("a"));
  // The save is still under way when the author turns to b, so its reply meets another open
  // material.
  void state().updateMaterialName("a", "采访");
  void state().loadMaterialDetail("b");
  await details.asked[1]?.answer(material("b"));
  await updates.asked[0]?.answer({ ok: true, material: material("a").material });
  // Two requests, for a and for b: the saved name of a has not caused a third.
  expect(details.asked).toHaveLength(2);
  expect(state()).toMatchObject({ materialDetailId: "b", materialDetail: material("b") });

  // The opposite case: b is still open when its reply comes, so its detail is read again as the
  // third request.
  void state().updateMaterialName("b", "书评");
  await updates.asked[1]?.answer({ ok: true, material: material("b").material });
  expect(details.asked[2]?.args).toEqual([{ materialId: "b" }]);
});

it("counts an import's files, runs one import at a time, and leaves the next project's alone", async () => {
  const { state, open, imports } = openWindow();
  // Refused before anything is sent, which is why the first recorded import further down is that
  // of project 1.
  expect(await state().importMaterialFiles(["/a.txt"])).toMatchObject({ message: "Open a project first" });
  open("1");
  const first = state().importMaterialFiles(["/a.txt", "/b.txt"]);
  // Three events for two files: the count goes 1, 2 and stays at 2.
  for (let file = 0; file < 3; file++) state().handleMaterialChanged(imported);
  // An event of the other lane is dropped before the progress is touched.
  state().handleMaterialChanged({ ...imported, scope: "global", projectId: null });
  expect(state().materialsImportProgress).toEqual({ done: 2, total: 2 });
  expect(await state().importMaterialFiles(["/c.txt"])).toMatchObject({ ok: false });

  // Opening project 2 frees the slice for a new import although the first one has no answer yet.
  open("2");
  void state().importMaterialFiles(["/c.txt"]);
  const reply: MaterialImportReply = { ok: true, imported: [], rejected: [], failed: [] };
  // The old import still gives its reply to whoever called it, but must not end the progress or
  // show feedback in project 2.
  await imports.asked[0]?.answer(reply);
  expect(await first).toBe(reply);
  expect(state()).toMatchObject({ materialsImporting: true, materialsImportFeedback: null });
  await imports.asked[1]?.answer(reply);
  expect(state()).toMatchObject({ materialsImporting: false, materialsImportFeedback: reply });
});

it("imports any number of files, and says which were refused on the way", async () => {
  const { state, open, imports } = openWindow();
  open("1");
  // With 501 paths the last one is left for a third request, which holds /500.txt alone.
  const reply = state().importMaterialFiles(Array.from({ length: 501 }, (_, at) => `/${at}.txt`));
  const rejected = [{ name: "0.txt", kind: "too-large" as const }];
  await imports.asked[0]?.answer({ ok: true, imported: [], rejected, failed: [] });
  await imports.asked[1]?.answer({ ok: true, imported: [], rejected: [], failed: [] });
  expect(imports.asked[2]?.args).toMatchObject([{ absolutePaths: ["/500.txt"] }]);
  // A part that is refused as a whole comes back as failed entries for its files, while the joint
  // reply stays ok and keeps the earlier rejections.
  await imports.asked[2]?.answer({ ok: false, error: "unregistered", message: "" });
  const failed = [{ name: "500.txt", relPath: "", reason: "unregistered", isTriedAgain: false }];
  expect(await reply).toEqual({ ok: true, imported: [], rejected, failed });
});

import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GenerateImagePayload, ImageGenerationResponse } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../tests/support/answered-later";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { runProjectResets } from "../store/project-reset";
import { type ImageSlot, resolveImageSlot } from "./choose-model";
import { generateVariants, saveEdit } from "./edit-pictures";
import { createGallery, PAGE_SIZE, pageOf } from "./gallery";
import { generatePictures } from "./generate-pictures";
import type { ImagePage } from "./image-page";
import { addToAssets } from "./keep-picture";
import { createImageName, type GalleryImage, wordsOfImageName } from "./picture-files";

let home: string;
let folder: string;
let running: StoreInMemory;
let page: ImagePage;
let model: ReturnType<typeof answeredLater<[GenerateImagePayload], ImageGenerationResponse>>;
/**
 * Paths passed to the desktop's binary read, in order, so that a picture read twice shows up as a
 * duplicate.
 */
let reads: string[];
/**
 * Called just before each picture is saved; a test replaces it to act between two saves of one
 * reply.
 */
let beforeSave: () => void;

/**
 * One model of each kind that matters to the choice: a text model that is on, an image model that
 * is off, and an image model that is on.
 */
const keys = [
  {
    id: "key_001",
    name: "墨池",
    models: [
      { id: "writer", alias: "写手", enabled: true, capability: "text" },
      { id: "old", alias: "旧画师", enabled: false, capability: "image" },
      { id: "painter", alias: "画师", enabled: true, capability: "image" },
    ],
  },
] as unknown as Parameters<typeof resolveImageSlot>[0];
const slot = resolveImageSlot(keys, undefined) as ImageSlot;

beforeEach(async () => {
  // Resolved at once because the temporary folder may be a symbolic link, and then paths built
  // here would differ from resolved ones.
  home = realpathSync(mkdtempSync(join(tmpdir(), "image-generation-")));
  model = answeredLater();
  reads = [];
  beforeSave = () => undefined;
  // The callback gets the real desktop functions, so the two wrappers below note the call and then
  // still do the work on disk.
  running = await startStoreInMemory(home, ({ readFileBinary, saveBase64Image }) => ({
    listAgentSessions: async () => ({ sessions: [] }),
    generateImage: model.request,
    readFileBinary(path) {
      reads.push(path);
      return readFileBinary(path);
    },
    saveBase64Image(...request) {
      beforeSave();
      return saveBase64Image(...request);
    },
  }));
  vi.stubGlobal("window", new EventTarget());
  folder = join(home, "Documents", "Tessary", "长夜");
  // Made up front because several tests write pictures straight into it, without going through the
  // store.
  mkdirSync(join(folder, "temp/images/generation"), { recursive: true });
  state().setPreferences({ locale: "zh-CN" });
  open(folder);
  // The spaces at both ends are deliberate: the request must carry the trimmed text, while the
  // field keeps what was typed.
  state().setImageGenPrompt(" Red fox, at dusk! ");
  // Comes after the project is opened, since a gallery takes its project path once, at creation;
  // made earlier, it would load nothing.
  page = { app: running.store, gallery: createGallery(running.store) };
});
afterEach(() => {
  vi.unstubAllGlobals();
  // The application ends before its home is deleted, so that it does not work on in a folder that
  // is gone.
  running.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => running.store.getState();
const gallery = () => page.gallery.getState();
/**
 * Sets the state directly instead of opening a project through the store, so the resets that go
 * with a change of project are run by hand.
 */
function open(path: string) {
  running.store.setState({
    currentProject: { path, name: "长夜", type: "novel" },
    projectDocumentHydrated: true,
  });
  runProjectResets();
}
const files = () => readdirSync(join(folder, "temp/images/generation"));
/**
 * The bytes are just the text, which no test needs to decode as a picture; different texts give
 * different base64, so pictures can be told apart.
 */
const png = (text: string) => ({ b64Json: Buffer.from(text).toString("base64"), mimeType: "image/png" });
/**
 * Typed loosely so that a test can also send an entry that has no picture data.
 */
const reply = (...images: object[]) => ({ model: "painter", images });
/**
 * One line for each picture in gallery order, such as "generated Red fox, at dusk!".
 */
const shown = () => gallery().images.map(({ source, prompt }) => `${source} ${prompt}`);

it("takes the preferred model whatever it can do, as long as it is on", () => {
  // A text model that is on is kept, one that is off gives way to the image model that is on, and
  // without keys there is no slot at all.
  const chosen = (modelId: string) => resolveImageSlot(keys, { keyId: "key_001", modelId })?.entry.id;
  expect([chosen("writer"), chosen("old"), resolveImageSlot([], undefined)]).toEqual(["writer", "painter", undefined]);
});

it("stores what the model paints, and keeps a record of it without the pictures themselves", async () => {
  state().setImageGenParam("n", 2);
  generatePictures(page, slot);
  // Holds without waiting: the task starts its work within the call, and the count rises before
  // the first await.
  expect(gallery().runs).toBe(1);
  expect(model.asked[0]?.args[0].request).toMatchObject({ prompt: "Red fox, at dusk!", n: 2 });
  await model.asked[0]?.answer(reply(png("一"), png("二")));
  // Answering settles only the request; the files are written afterwards, so the end of the run is
  // what to wait for.
  await vi.waitFor(() => expect(gallery().runs).toBe(0));
  expect(shown()).toEqual(["generated Red fox, at dusk!", "generated Red fox, at dusk!"]);
  // The place in the reply is counted from 1 in the name, followed by the time in milliseconds.
  expect(files()).toEqual([expect.stringMatching(/^red-fox-at-dusk-1-\d+\.png$/), expect.stringMatching(/-2-/)]);
  await vi.waitFor(() => expect(state().bgTasks[0]?.status).toBe("completed"));
  // Tasks and result records must stay small, so the base64 may appear in neither.
  expect(JSON.stringify([state().bgTasks, state().imageGenResultsMeta])).not.toContain(png("一").b64Json);
});

it("shows the newest picture first when the page opens again, with the author's words", async () => {
  // Two files without a result record, so their words can come only from their names. The edited
  // one has the later time at its end, 1700000000002, and must therefore stand before its
  // original.
  writeFileSync(join(folder, "temp/images/generation", "雾港-1-1700000000001-png-edited-1-1700000000002.png"), "");
  writeFileSync(join(folder, "temp/images/generation", "雾港-1-1700000000001.png"), "");
  generatePictures(page, slot);
  await model.asked[0]?.answer(reply(png("一")));
  await vi.waitFor(() => expect(gallery().runs).toBe(0));
  // A second gallery for the same project starts empty, so all it shows comes from the folder, and
  // the prompt of the generated picture from its record.
  const reopened = createGallery(running.store).getState;
  await reopened().load();
  const words = reopened().images.map(({ prompt }) => wordsOfImageName(prompt));
  expect(words).toEqual(["Red fox, at dusk!", "雾港-edited", "雾港"]);
});

it("asks for one picture when it has one to work from", () => {
  // Four are asked for, yet the reference picture must bring the number down to 1.
  state().setImageGenParam("n", 4);
  page.gallery.setState({ reference: { mimeType: "image/webp", dataUrl: "data:image/webp;base64,QUJD" } });
  generatePictures(page, slot);
  expect(model.asked[0]?.args[0].request).toMatchObject({ n: 1, image: { b64Json: "QUJD", mimeType: "image/webp" } });
});

it("removes what a cancelled generation had stored, and says nothing", async () => {
  generatePictures(page, slot);
  let saves = 0;
  beforeSave = () => {
    saves += 1;
    // The cancel arrives while the second picture is being saved. That save still finishes, the
    // check after it stops the loop, and both files are deleted; the third and fourth are never
    // stored.
    if (saves === 2) state().cancelBgTask(state().bgTasks[0]?.id ?? "");
  };
  await model.asked[0]?.answer(reply(png("一"), png("二"), png("三"), png("四")));
  await vi.waitFor(() => expect(gallery().runs).toBe(0));
  expect([saves, files(), shown(), gallery().error]).toEqual([2, [], [], undefined]);
});

it("tells of a reply without a picture, and keeps the prompt", async () => {
  generatePictures(page, slot);
  // An address alone does not count as a picture. The failure must reach both the task and the
  // banner with the same words.
  await model.asked[0]?.answer(reply({ url: "https://example.com/a.png" }));
  await vi.waitFor(() =>
    expect(state().bgTasks[0]).toMatchObject({ status: "failed", error: "没有收到图片，请再试一次，或换一个模型" }),
  );
  expect([gallery().error, gallery().runs, state().imageGenPrompt]).toEqual([
    "没有收到图片，请再试一次，或换一个模型",
    0,
    " Red fox, at dusk! ",
  ]);
});

it("leaves another project alone that was opened meanwhile", async () => {
  generatePictures(page, slot);
  // The generation keeps the path it started with, so its file still lands in the first project,
  // while the gallery and the result records of the window stay untouched.
  open(join(home, "Documents/Tessary/晴日"));
  await model.asked[0]?.answer(reply(png("一")));
  await vi.waitFor(() => expect(files()).toHaveLength(1));
  await vi.waitFor(() => expect(gallery().runs).toBe(0));
  expect([shown(), state().imageGenResultsMeta]).toEqual([[], []]);
});

it("reads the pictures in sight, again only after their page was far away", async () => {
  // With 12 to a page this makes 37 pictures on four pages, the last holding a single one. The
  // mask and the notes added below must not be listed.
  const names = Array.from({ length: 3 * PAGE_SIZE + 1 }, (_, at) => `${String(at).padStart(2, "0")}.png`);
  for (const name of [...names, "00-mask.png", "notes.md"]) {
    writeFileSync(join(folder, "temp/images/generation", name), name);
  }
  await gallery().load();
  // Names without a time are ordered by name, so 36.png comes first and 00.png last.
  expect(gallery().images.map(({ prompt }) => prompt)).toEqual(names.toReversed());

  async function turnTo(pageIndex: number) {
    page.gallery.setState({ pageIndex });
    await gallery().readInSight();
    // Waits instead of trusting the call above, which returns at once when another call is already
    // reading; that other one then takes on the new page.
    await vi.waitFor(() => expect(pageOf(gallery()).every(({ dataUrl }) => dataUrl)).toBe(true));
  }
  // Both turns overlap: the reader that starts on page 0 must go over to page 1 as soon as that is
  // the one in sight.
  await Promise.all([turnTo(0), turnTo(1)]);
  await turnTo(0);
  // Page 0 lies beside page 1 and so keeps its data; going back reads only what was still lacking,
  // at most 24 files in all.
  expect(new Set(reads).size).toBe(reads.length);
  expect(reads.length).toBeLessThanOrEqual(2 * PAGE_SIZE);
  await turnTo(3);
  // From page 3 only page 2 is near, and it was never read. Pages 0 and 1 lose their data, which
  // leaves the one picture of the last page.
  expect(gallery().images.filter(({ dataUrl }) => dataUrl)).toHaveLength(1);
  // Passes only if the forgotten pictures are read once more.
  await turnTo(0);
});

it("keeps an edit with its mask beside it, and closes only the dialog it came from", async () => {
  writeFileSync(join(folder, "temp/images/generation", "灯塔.png"), "x");
  await gallery().load();
  const [picture] = gallery().images as [GalleryImage];
  const result = { ...png("改"), mimeType: "image/png", maskB64Json: png("罩").b64Json } as const;
  page.gallery.setState({ editing: { id: picture.id } });
  await saveEdit(page, picture, { ...result, intent: "save" });
  expect(gallery().editing).toBeUndefined();
  // One file is the edited picture, the other its mask. The mask stays out of the gallery, as the
  // next check shows.
  expect(files().filter((name) => /^灯塔-png-edited-1-\d+(-mask)?\.png$/.test(name))).toHaveLength(2);
  expect(shown()).toEqual(["edited 灯塔.png edited", "loaded 灯塔.png"]);

  page.gallery.setState({ editing: { id: picture.id } });
  const variants = generateVariants(page, slot, picture, { ...result, intent: "generate" });
  // The same picture but a new object, as if the dialog had been closed and opened again while the
  // variants were under way.
  const next = { id: picture.id };
  page.gallery.setState({ editing: next });
  await model.asked[0]?.answer(reply(png("变")));
  await variants;
  // Compared by identity: equal ids would hide that the late variants had closed the newer dialog.
  expect(gallery().editing).toBe(next);
  expect(model.asked[0]?.args[0].request).toMatchObject({ image: png("改"), mask: png("罩") });

  // A plain file in place of the folder makes the save fail; the dialog must then stay open, so
  // the edit is not lost, and the banner must tell of it.
  rmSync(join(folder, "temp/images/generation"), { recursive: true });
  writeFileSync(join(folder, "temp/images/generation"), "in the way");
  await saveEdit(page, picture, { ...result, intent: "save" });
  expect([gallery().editing, gallery().error]).toEqual([next, expect.any(String)]);
});

it("moves a picture to the library and names it in a card that the project document takes", async () => {
  await running.desktop.saveBase64Image(folder, { ...png("x"), directory: "temp/images/generation", fileName: "灯塔" });
  await gallery().load();
  const [picture] = gallery().images as [GalleryImage];
  // With the card field locked the picture must not be marked as added; the second toggle below
  // opens the field again.
  state().toggleFieldLock("asset_cards");
  await addToAssets(page, picture);
  expect(gallery().images[0]?.assetAdded).not.toBe(true);

  state().toggleFieldLock("asset_cards");
  // Taken afresh from the gallery, because the first attempt may have replaced the object.
  await addToAssets(page, gallery().images[0] ?? picture);
  expect(existsSync(join(folder, "assets/images/灯塔.png"))).toBe(true);
  expect(gallery().images[0]).toMatchObject({ assetAdded: true, savedRelativePath: "assets/images/灯塔.png" });
  // The document is read from disk next, so the pending field saves have to be through first.
  expect(await state().whenFieldsSaved()).toEqual([]);
  const document = await running.desktop.loadProjectDocument(folder);
  expect(document?.asset_cards).toMatchObject([{ type: "visual_motif", sourceRefs: ["assets/images/灯塔.png"] }]);
});

// Spaces and slashes become hyphens and Latin letters small; a text of nothing but punctuation
// falls back to "image". Index 0 gives the 1 in the name, and 7 stands in for the time.
it.each([
  ["Red fox at dusk", "red-fox-at-dusk-1-7"],
  ["……！？", "image-1-7"],
  ["雾港 的 灯塔/黄昏", "雾港-的-灯塔-黄昏-1-7"],
])("names a file after %s", (text, expected) => {
  expect(createImageName(text, 0, 7)).toBe(expected);
});

/*
 * Runs the asset library against an application started in a temporary folder, with real files on
 * disk, and checks the files and records that remain. Each test gets a new home, a registered
 * project and a store in which that project is open. The last cases need none of this: they check
 * the pure functions for sections and group names on a small shelf.
 */
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { AssetRecord } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { useToastStore } from "../store/toasts";
import { createAssetLibrary } from "./asset-library";
import { type Asset, assetSections, groupOptions } from "./asset-list";

let home: string;
let folder: string;
let projectId: string;
let window: StoreInMemory;
/**
 * Read at each deletion, so a test can make deleting fail and then work again.
 */
let canDelete: boolean;

beforeEach(async () => {
  // The temporary folder may itself be a link, as on macOS; the real path keeps later path
  // comparisons exact.
  home = realpathSync(mkdtempSync(join(tmpdir(), "asset-library-")));
  canDelete = true;
  window = await startStoreInMemory(home, ({ deleteEntry }) => ({
    deleteEntry: async (path) => canDelete && deleteEntry(path),
  }));
  folder = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(folder, { recursive: true });
  const project = { path: folder, name: "长夜", type: "novel" } as const;
  // The id comes from the registration; without one the library neither lists nor registers
  // records.
  ({ projectId } = await window.desktop.ensureProjectRegistration({ ...project, localFingerprint: folder }));
  window.store.setState({ currentProject: { ...project, projectId } });
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

/**
 * Writes each file with its own name as content, making subfolders as needed. The tests never
 * decode a picture.
 */
function put(...names: string[]) {
  for (const name of names) {
    const file = join(folder, "assets/images", name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, name);
  }
}
/**
 * Asks the desktop directly, past the library's own state.
 */
const records = () => window.desktop.listAssets(projectId);

it("gives each picture one record, however many readings are asked for at once", async () => {
  const library = createAssetLibrary(window.store);
  await library.getState().load();
  expect(library.getState().assets).toEqual([]);

  put("灯塔.PNG", "notes.txt", "扫描.bmp", "agent/海图.webp");
  // Calls made in a row share the one reading that is waiting.
  await Promise.all(Array.from({ length: 20 }, () => library.getState().load()));
  library.getState().hear({ type: "image:created", paths: [`${folder}/assets/images/灯塔.PNG`] });
  // A second library has no records of its own in memory, so it must find those in the database
  // instead of making new ones.
  await createAssetLibrary(window.store).getState().load();
  // The text file and the .bmp get no record, while the ending in capitals counts and so does the
  // subfolder.
  expect((await records()).map(({ assetName, relativePath }) => [assetName, relativePath]).sort()).toEqual([
    ["海图", "assets/images/agent/海图.webp"],
    ["灯塔", "assets/images/灯塔.PNG"],
  ]);
  expect(library.getState().changedAt.has("assets/images/灯塔.PNG")).toBe(true);
});

it("keeps what the author noted while the picture cannot be deleted", async () => {
  put("灯塔.png");
  const library = createAssetLibrary(window.store);
  await library.getState().load();
  const [picture] = library.getState().assets as [Asset];
  expect(await library.getState().save(picture, { assetName: "", assetGroup: "场景", summary: "黄昏" })).toBe(true);

  canDelete = false;
  // The refused deletion ends the removal before the record is touched, so the notes survive and
  // the author gets one message.
  expect(await library.getState().remove(picture)).toBe(false);
  expect(await records()).toMatchObject([{ assetName: "", assetGroup: "场景", summary: "黄昏" }]);
  expect(useToastStore.getState().toasts).toHaveLength(1);

  canDelete = true;
  expect(await library.getState().remove(picture)).toBe(true);
  // `remove` starts a reading without waiting for it; this one is awaited before the list is
  // checked.
  await library.getState().load();
  expect([existsSync(picture.absolutePath), await records(), library.getState().assets]).toEqual([false, [], []]);
});

it("touches nothing once another project is open", async () => {
  put("灯塔.png");
  const library = createAssetLibrary(window.store);
  await library.getState().load();
  const [picture] = library.getState().assets as [Asset];
  // The library belongs to the project that was open when it was created. From here on, `save` and
  // `remove` return before they call the desktop.
  window.store.setState({
    currentProject: { path: join(home, "Documents/Tessary/晴日"), name: "晴日", type: "novel" },
  });
  await library.getState().save(picture, { assetName: "别的" });
  await library.getState().remove(picture);
  expect([existsSync(picture.absolutePath), await records()]).toMatchObject([true, [{ assetName: "灯塔" }]]);
});

const asset = (assetName: string, assetGroup: string, updatedAt: string) =>
  ({ assetName, assetGroup, updatedAt }) as AssetRecord as Asset;
/**
 * By name Beacon comes before Cliff, by time the newer Cliff comes first. One asset has no group
 * and a small initial.
 */
const shelf = [
  asset("Beacon", "场景", "2024-01-02"),
  asset("anchor", "", "2024-01-03"),
  asset("Cliff", "场景", "2024-01-05"),
];

it.each([
  [{}, ["场景: Beacon Cliff", ": anchor"]],
  [{ sort: "time" }, ["场景: Cliff Beacon", ": anchor"]],
  [{ search: "场" }, ["场景: Beacon Cliff"]],
  [{ search: "ANCH" }, [": anchor"]],
  [{ group: "角色" }, []],
] as const)("shows by group, with %o", (view, expected) => {
  // `view` is spread last and replaces the defaults. "场" matches only the group's name, yet finds
  // both of its pictures.
  const sections = assetSections(shelf, { search: "", group: undefined, sort: "name", locale: "en-US", ...view });
  expect(sections.map(({ group, assets }) => `${group}: ${assets.map((one) => one.assetName).join(" ")}`)).toEqual(
    expected,
  );
  // "场景" is both given and on the shelf but appears once; the empty group is left out.
  expect(groupOptions(["角色", "场景"], shelf)).toEqual(["场景", "角色"]);
});

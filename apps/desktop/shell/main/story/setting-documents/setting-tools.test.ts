import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { slugifyDocument } from "../../ground/document-slug";
import { applyAndPersistSettingMd } from "./save-setting";
import { isSafeSettingSlug, pickConflictFreeSettingSlug } from "./setting-slug";
import { createSettingTools } from "./setting-tools";

let projects: IndexedProjects;
let project: ReturnType<IndexedProjects["addProject"]>;

beforeEach(async () => {
  projects = await openIndexedProjects();
  project = projects.addProject("长夜");
});
afterEach(() => projects.close());

async function update(params: unknown, projectDir = project.folder) {
  const call = { params, projectDir, sessionId: "s", abort: new AbortController().signal };
  const reply = await createSettingTools(projects).get("setting_md_update")?.(call);
  return reply ?? expect.fail();
}
const create = (title: string, content = "灯塔是空的。") => ({ op: "create_file", title, content }) as const;
const replace = (quote: string, replacement: string) =>
  ({ op: "replace_span", anchor: { quote }, replacement }) as const;
const textOf = (path: string) => readFileSync(join(project.folder, path), "utf8");

it.each([
  ["Magic System.md", "Magic-System"],
  ["《灯塔》——守则 / 一", "灯塔-守则-一"],
  ["？！", "untitled"],
  ["CON", "CON-doc"],
  [`${"长".repeat(79)} 夜`, "长".repeat(79)],
])("makes a safe id of the title %s", (title, slug) => {
  expect(slugifyDocument(title)).toBe(slug);
  expect(isSafeSettingSlug(slug)).toBe(true);
});

it("refuses ids that are no plain file names", () => {
  const unsafe = [
    "",
    ".a",
    "-a",
    "a..b",
    "../a",
    "a/b",
    "a\\b",
    "a\n",
    " a",
    "a b",
    "Aux",
    "lpt9",
    "长".repeat(81),
    "é",
  ];
  expect(unsafe.filter(isSafeSettingSlug)).toEqual([]);
  expect(["灯塔", "_a", "1-", "com0"].filter((slug) => !isSafeSettingSlug(slug))).toEqual([]);
});

it("finds a free id that is still a safe one", async () => {
  project.write("settings/灯塔.md", "");
  project.write("settings/别名.md", "---\nid: 灯塔-2\n---\n");
  const pick = (slug: string) => pickConflictFreeSettingSlug(projects, project.folder, slug);
  expect(await pick("灯塔")).toBe("灯塔-3");
  const long = "长".repeat(80);
  project.write(`settings/${long}.md`, "");
  expect(await pick(long)).toBe(`${"长".repeat(78)}-2`);
});

it("proposes a document, and writes it as soon as it may", async () => {
  const filePath = join(project.folder, "settings/灯塔.md");
  const proposed = await update({ actions: [create("灯塔")] });
  expect(proposed).toMatchObject({
    title: "setting_md_update: 灯塔",
    output:
      "设定文档更新已备好（新建文档：create_file×1）。请在对话内的对照卡审阅——确认后写入 settings/灯塔.md 并同步更新检索。",
    metadata: {
      type: "setting_md_patch",
      settingId: "灯塔",
      filePath,
      before: "",
      created: true,
      summary: "settings/灯塔.md",
      actions: [create("灯塔")],
    },
  });
  expect(existsSync(filePath)).toBe(false);

  expect(await update({ actions: [create("灯塔")], autoApply: true })).toEqual({
    title: "setting_md_update: 灯塔",
    output: `设定文档已生效（create_file×1）→ ${filePath}。已同步更新检索，现在可检索到该文档。`,
    metadata: {
      ok: true,
      applied: true,
      settingId: "灯塔",
      filePath,
      appliedCount: 1,
      indexed: true,
      summary: "settings/灯塔.md",
    },
  });
  expect(textOf("settings/灯塔.md")).toBe(proposed.metadata?.after);
  expect(projects.find("灯塔是空的")).toHaveLength(1);

  const written = textOf("settings/灯塔.md");
  const actions = [replace("空的", "满的"), replace("灯塔是", "塔是"), { op: "update_meta", tags: ["地点"] }];
  expect((await update({ settingId: "灯塔", actions, autoApply: true })).output).toMatch(
    /^设定文档已生效（replace_span×2 · update_meta×1）/,
  );
  const history = ".brimel/history/settings/灯塔.md";
  expect(readdirSync(join(project.folder, history)).map((name) => textOf(join(history, name)))).toEqual([written]);
  // Tags are not searched: the index has nothing to write, and yet holds the document.
  const tags = [{ op: "update_meta", tags: ["塔"] }];
  expect((await update({ settingId: "灯塔", actions: tags, autoApply: true })).metadata).toMatchObject({
    indexed: true,
  });
});

it("applies all actions to the document as it is now, or none", async () => {
  project.write("settings/灯塔.md", "灯塔是空的。");
  const apply = () =>
    applyAndPersistSettingMd(projects, project.folder, "灯塔", [replace("灯塔", "塔"), replace("空的", "满的")]);
  project.write("settings/灯塔.md", "灯塔是暗的。");
  expect(await apply()).toEqual({
    ok: false,
    reason: expect.stringMatching(
      /^span anchor .*（第 2 项操作，op=replace_span）——文档可能与提议时已发生变化；请重新读取后再重新提议$/,
    ),
  });
  expect(textOf("settings/灯塔.md")).toBe("灯塔是暗的。");
  project.write("settings/灯塔.md", "从前，灯塔是空的。");
  expect(await apply()).toMatchObject({ ok: true, appliedCount: 2 });
  expect(textOf("settings/灯塔.md")).toBe("从前，塔是满的。");
});

it("edits a document where the author keeps it, under the name that they gave its file", async () => {
  const files = ["settings/地点/雾江 地理（旧）.md", "settings/渡口.md"];
  project.write("settings/地点/雾江 地理（旧）.md", "灯塔是空的。");
  project.write("settings/渡口.md", "---\nid: harbour\n---\n灯塔是空的。");
  for (const [at, settingId] of ["雾江 地理（旧）", "harbour"].entries()) {
    const { metadata } = await update({ settingId, actions: [replace("空", "满")] });
    expect(metadata).toMatchObject({ created: false, summary: files[at] });
    await update({ settingId, actions: [replace("空", "满")], autoApply: true });
  }
  expect(files.map(textOf)).toEqual(["灯塔是满的。", "---\nid: harbour\n---\n灯塔是满的。"]);
});

it("says what is wrong with a request, and writes nothing", async () => {
  const actions = [replace("灯", "火")];
  const refusalOf = async (params: unknown) => {
    const { output, metadata } = await update(params);
    expect(metadata).toMatchObject({ ok: false });
    return output;
  };
  expect(await refusalOf({})).toMatch(/^设定文档更新被拒：请求格式无效（actions：.+）。请提供 settingId（/);
  expect(await refusalOf({ actions })).toMatch(/^设定文档更新被拒：区间编辑和 update_meta 必须提供 settingId/);
  expect(await refusalOf({ settingId: `../${"a".repeat(50)}`, actions })).toContain(
    `settingId "../${"a".repeat(37)}" 不是安全的标识符`,
  );
  expect(await refusalOf({ settingId: "没有", actions })).toMatch(/（第 1 项操作，op=replace_span）。未暂存任何改动/);
  expect(await refusalOf({ settingId: "没有", actions, autoApply: true })).toMatch(/重新提议。未做任何改动。$/);
  mkdirSync(join(project.folder, "settings/夹.md"), { recursive: true });
  expect(await refusalOf({ settingId: "夹", actions })).toMatch(/^设定文档更新被拒：无法读取 .*夹\.md 的当前内容/);

  rmSync(join(project.folder, "settings"), { recursive: true });
  mkdirSync(join(projects.home, "别处"));
  symlinkSync(join(projects.home, "别处"), join(project.folder, "settings"));
  expect(await refusalOf({ actions: [create("灯塔")], autoApply: true })).toMatch(/目标路径越出了设定文档目录/);
  expect(readdirSync(join(projects.home, "别处"))).toEqual([]);
});

it("saves for a project that is not registered, but not for one that is gone", async () => {
  const unregistered = join(projects.home, "未登记");
  mkdirSync(unregistered);
  const request = { actions: [create("灯塔")], autoApply: true };
  const { output, metadata } = await update(request, unregistered);
  expect(output).toContain("。已保存但尚未同步检索（项目未注册或索引重建失败）");
  expect(metadata).toMatchObject({ applied: true, indexed: false });

  rmSync(unregistered, { recursive: true });
  expect((await update(request, unregistered)).output).toMatch(
    /^设定文档自动生效失败：ENOENT: Project folder not found: .*。未做任何改动。$/,
  );
  expect(existsSync(unregistered)).toBe(false);
});

/*
 * Runs the save handler against a library opened anew for each test, with actual files below its
 * home and a craft index in its database. The outcome is checked by the reply, the text of the
 * file and the rows of the index. The first test follows accepted findings through naming, writing
 * and indexing, two of them at once. The second covers refusals, which must leave nothing behind,
 * and a write that fails.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CraftLibrary, openCraftLibrary } from "../../../../../../../tests/support/craft-library";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createSaveCraftDocHandler } from "./save-craft-document-tool";

let library: CraftLibrary;
let folder: string;
beforeEach(() => {
  library = openCraftLibrary();
  folder = join(library.home, ".brimel", "craft-kb", "research");
});
afterEach(() => library.close());

const save = async (params: unknown) => {
  const { log } = createRecordedLog();
  const call = { projectDir: "", sessionId: "", abort: new AbortController().signal };
  return createSaveCraftDocHandler({ craft: library, log })({ params, ...call });
};
/**
 * Two of the saved documents share a name. SQLite counts NULL as smallest, so with tags descending
 * the tagged one comes before the untagged one.
 */
const indexed = () =>
  library.database
    .getDb()
    .prepare("SELECT craft_id, craft_type, name, source, tags FROM tessary_craft_entry ORDER BY name, tags DESC")
    .all();

it("keeps a finding for all projects, found at once, and never over an earlier one", async () => {
  // The id in this front matter takes 渡船-夜灯-2 although no file of that name exists, so later saves
  // have to skip that number.
  const shipped = join(library.home, "resources", "craft-kb");
  mkdirSync(shipped, { recursive: true });
  writeFileSync(join(shipped, "灯.md"), "---\nid: 渡船-夜灯-2\n---\n旧文");
  const date = new Date().toISOString().slice(0, 10);
  // Each value needs care: blanks around the type, a line break in the title, an indented first
  // line, tags that are empty or no text, and a note that tries to close the front matter and set
  // another id.
  const finding = {
    craft_type: " 题材 ",
    title: "渡船：\n夜灯",
    content: "  红灯在左。\n## 号令",
    tags: [" 河运 ", "", 3],
    sourceUrl: "https://example.org/a#b",
    sourceNote: "县志\n---\nid: 冒名",
  };
  const filePath = join(folder, "渡船-夜灯.md");
  expect(await save(finding)).toEqual({
    title: "save_craft_doc: 渡船-夜灯",
    output: `已策展入全局 craft KB：${filePath}
（craft_type: 题材，tags: 河运，id: 渡船-夜灯）
craft KB 已重建索引，query_craft 即刻可检回。`,
    metadata: { ok: true, filePath, craftId: "渡船-夜灯", craftType: "题材", indexed: true },
  });
  const written = readFileSync(filePath, "utf8");
  expect(written).toMatch(/^---\nid: 渡船-夜灯\ncraft_type: 题材\ntags:\n {2}- 河运\nsource: .*\nsource_note: /);
  // Without the m flag, $ stands for the end of the file, so the content must come last, with its
  // indent kept.
  expect(written).toMatch(/\n---\n# 渡船： 夜灯\n\n {2}红灯在左。\n## 号令$/);

  const again = await Promise.all([
    save({ ...finding, content: "# 自有标题\n正文" }),
    save({ ...finding, tags: [" "] }),
  ]);
  // Sorted because either save may come first. Numbers 3 and 4 show that the two neither shared a
  // name nor took the shipped id.
  expect(again.map(({ metadata }) => metadata?.craftId).sort()).toEqual(["渡船-夜灯-3", "渡船-夜灯-4"]);
  expect(readFileSync(filePath, "utf8")).toBe(written);
  const source = `https://example.org/a#b | 检索 ${date}`;
  const found = { craft_type: "题材", source, tags: '["河运"]' };
  // The list must match in length too: the shipped document has no row, since a save indexes its
  // own document alone.
  expect(indexed()).toMatchObject([
    { ...found, craft_id: "渡船-夜灯", name: "渡船： 夜灯" },
    { ...found, name: "渡船： 夜灯", tags: null },
    { ...found, name: "自有标题" },
  ]);
});

it("refuses what is incomplete or would leave the folder, and says when nothing was written", async () => {
  // A title of punctuation alone leaves nothing for a file name, which then becomes untitled.
  const finding = { craft_type: "题材", title: "？！", content: "正文" };
  for (const missing of [undefined, { ...finding, title: " " }, { ...finding, content: "\n" }]) {
    expect(await save(missing)).toEqual({
      title: "save_craft_doc",
      output: "策展保存被拒：craft_type / title / content 均为必填（content 为 markdown 正文）。请补全后重试。",
    });
  }
  // The refusal comes before any folder is made.
  expect(existsSync(folder)).toBe(false);

  const elsewhere = join(library.home, "elsewhere");
  for (const path of [join(folder, ".."), elsewhere]) mkdirSync(path, { recursive: true });
  // The research folder is now a link that leads out of the craft folder, so the path looks right
  // by its text alone.
  symlinkSync(elsewhere, folder);
  expect((await save(finding)).output).toMatch(/^策展保存被拒：目标路径越出 craft KB 根目录（.*untitled\.md）。/);
  expect(readdirSync(elsewhere)).toEqual([]);

  rmSync(folder);
  // A plain file where the folder belongs makes the save fail. Unlike a refusal, the reply then
  // carries metadata with ok: false.
  writeFileSync(folder, "no folder");
  expect(await save({ ...finding, filename: "CON.md" })).toMatchObject({
    output: expect.stringMatching(/^策展保存失败：.+。文档未写入（或写入不完整），请重试或检查磁盘权限。$/),
    metadata: { ok: false, error: expect.any(String) },
  });
});

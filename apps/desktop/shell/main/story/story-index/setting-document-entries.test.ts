/*
 * Exercises setting documents from parsing up to the stored entries, vectors and links, using real
 * folders, a database and a provider whose requests are recorded. Each test gets a newly opened
 * set of projects with one empty folder, writes files into it, runs the index and then compares
 * table rows, embedded texts or logged warnings. Several tests run the index repeatedly, so their
 * later expectations depend on what the earlier runs stored.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { assetCardsSchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { parseSettingMd } from "./setting-document";

let projects: IndexedProjects;
let folder: string;
let write: (file: string, text: string) => void;

beforeEach(async () => {
  projects = await openIndexedProjects();
  ({ folder, write } = projects.addProject("长夜"));
});
afterEach(() => projects.close());

/**
 * Raw mode returns each row as an array in the order of the selected columns, which is what the
 * expectations compare.
 */
const rows = (sql: string) => projects.database.getDb().prepare(sql).raw().all() as unknown[][];
/** The texts that the provider made vectors of, since the last call. */
const embedded = () => {
  const texts = projects.embeddedTexts();
  // Emptied in place after the texts are taken, so the next call sees later requests only.
  projects.server.requests.length = 0;
  return texts;
};
const warnings = () => projects.logged.filter(({ level }) => level === 40).map(({ msg }) => msg);

const reindex = (force = false) => projects.storyIndex.reindexAllSettingMd(folder, { force });
const entries = () => rows("SELECT entry_id, entry_type, name, body_text FROM tessary_entry ORDER BY entry_id");

// The file name stands in when the id is missing, when the front matter is a list or broken, and
// when the id is a number such as 3. Names split at both comma forms, with blanks dropped, and an
// unclosed fence stays part of the body.
it.each([
  ["---\nid: a\n---\n正文", { settingId: "a", type: "uncategorized", name: "a", body: "正文" }],
  ["\uFEFF---\r\ntype: 人物 \r\n---\r\n# 林风 \r\n", { settingId: "林风", type: "人物", name: "林风" }],
  ["---\n- a\n---\n正文", { settingId: "林风", body: "正文" }],
  ["---\nid: [\n---\n#\n# 题", { settingId: "林风", name: "题", body: "#\n# 题" }],
  ["---\nid: 3\nlinked_entities: 甲，乙, ,丙\n---\n", { settingId: "林风", linkedEntities: ["甲", "乙", "丙"] }],
  ["---\n没有结束", { body: "---\n没有结束", linkedEntities: [] }],
])("reads %j", (content, expected) => {
  // The upper-case extension must be stripped too. Only the fields listed in a case are compared.
  expect(parseSettingMd(content, "林风.MD")).toMatchObject(expected);
});

it("finds documents by what they say and what they are, and follows their files", async () => {
  projects.settings.summaryModel = "writer";
  projects.server.script("少年剑客，\n青云宗弃徒。");
  write("settings/人物/林风.md", "# 林风\n\n断剑不离身。");
  write("settings/空.md", "");
  expect(await reindex()).toEqual({ reindexed: 2, orphaned: 0 });

  expect(entries()).toEqual([
    ["00001:林风", "uncategorized", "林风", "# 林风\n\n断剑不离身。"],
    ["00001:空", "uncategorized", "空", ""],
  ]);
  // The empty document is counted and stored but sends no text. The line break in the scripted
  // summary has become a space in the identity text.
  expect(embedded()).toEqual(["# 林风\n\n断剑不离身。", "林风\nuncategorized\n少年剑客， 青云宗弃徒。"]);
  expect(rows("SELECT vector_id, status FROM entry_vec ORDER BY vector_id")).toEqual([
    ["00001:林风#body", ""],
    ["00001:林风#identity", ""],
  ]);
  expect(await reindex()).toEqual({ reindexed: 0, orphaned: 0 });
  expect(embedded()).toEqual([]);

  // The text is the same, so the model's summary still holds.
  write("settings/人物/林风.md", "---\ntype: 人物\n---\n# 林风\n\n断剑不离身。");
  await reindex();
  // The new type changes the hash, so the document is written again; index 0 is the body and index
  // 1 the identity text.
  expect(embedded()[1]).toBe("林风\n人物\n少年剑客， 青云宗弃徒。");

  rmSync(join(folder, "settings", "人物"), { recursive: true });
  expect(await reindex()).toMatchObject({ orphaned: 1 });
  // 空.md is still there but never had vectors, so none remain once 林风 is gone.
  expect(rows("SELECT vector_id FROM entry_vec")).toEqual([]);
});

it("links a document to the cards that it names", async () => {
  const cards = [
    { id: "c1", type: "character", name: "林风", basics: { aliases: ["阿风"] } },
    { id: "c2", type: "organization", name: "青云宗" },
  ];
  const document = createEmptyProjectDocument("长夜", "novel");
  projects.projectDocuments.saveProject(folder, { ...document, asset_cards: assetCardsSchema.parse(cards) });
  const links = () => rows("SELECT src_entry_id, tgt_entry_id, source FROM tessary_relation");
  const name = (names: string) =>
    write("settings/门规.md", `---\nlinked_entities: ${names}\nsummary: 戒律\n---\n不得私斗。`);

  const file = join(folder, "settings", "门规.md");
  name("阿风，青云宗, 林风，无名");
  expect(await projects.storyIndex.reindexSettingMd(folder, file)).toBe(true);
  expect(links()).toEqual([
    ["00001:门规", "c1", "setting_link"],
    ["00001:门规", "c2", "setting_link"],
  ]);
  // 阿风 and 林风 both lead to c1, giving two links for three resolved names; only 无名 is reported.
  expect(warnings()).toEqual([
    "setting_md reindex: linked_entities entry unresolved (not a card id/name/alias) - skipped",
  ]);
  // A card's id works as a name as well, and the earlier link to c1 has to go.
  name("c2");
  await reindex();
  expect(links()).toEqual([["00001:门规", "c2", "setting_link"]]);
  rmSync(file);
  await reindex();
  expect(links()).toEqual([]);
});

it("reads each document once, however files and folders are linked", async () => {
  write("settings/a/x.md", "甲");
  write("settings/b/x.md", "乙");
  symlinkSync(join(folder, "settings"), join(folder, "settings", "a", "again"));
  symlinkSync(join(folder, "nowhere"), join(folder, "settings", "gone.md"));
  // Both x.md files yield the id x, so the later one is dropped. The link back to settings must
  // not cause a loop, nor the dangling one a failure.
  expect(await reindex()).toEqual({ reindexed: 1, orphaned: 0 });
  expect(entries()).toEqual([["00001:x", "uncategorized", "x", "甲"]]);
});

it("sends nothing to the provider that a link brings in from outside the project", async () => {
  const outside = join(projects.home, "日记");
  mkdirSync(outside);
  writeFileSync(join(outside, "日记.md"), "秘密");
  write("人物/林风.md", "断剑不离身。");
  write("settings/门规.md", "不得私斗。");
  for (const [name, target] of [
    ["日记.md", join(outside, "日记.md")],
    ["别处", outside],
    ["人物", join(folder, "人物")],
  ] as const) {
    // Two links lead out of the project and one to a folder inside it; only the inner one is
    // followed.
    symlinkSync(target, join(folder, "settings", name));
  }
  await reindex();
  expect(embedded().join()).not.toContain("秘密");
  expect(entries().map(([id]) => id)).toEqual(["00001:林风", "00001:门规"]);
});

it("keeps the index of a project whose folder is not there", async () => {
  write("settings/x.md", "甲");
  await reindex();
  rmSync(folder, { recursive: true });
  // A missing folder must not pass for one whose documents were all deleted, hence no orphans.
  expect(await reindex()).toEqual({ reindexed: 0, orphaned: 0 });
  expect(entries()).toHaveLength(1);
});

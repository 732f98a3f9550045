/*
 * Checks how craft documents are read and how their index and vectors follow the folders, through
 * a library opened afresh for each test. The tests write files, replace the provider's embed
 * function to record or distort what it answers, run a scan or a rebuild, and then read the tables
 * directly. No embedding takes place until provider.model is set, so the tests set it before the
 * calls that should embed.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { answeredLater } from "../../../../../../../tests/support/answered-later";
import { type CraftLibrary, openCraftLibrary, vectorFor } from "../../../../../../../tests/support/craft-library";
import { DIM_PROBE_TEXT } from "../../../story/story-index/start-up-reconcile";
import { getCurrentCraftVecDim } from "../cards/claim-vectors";
import { parseCraftMd } from "./craft-document";

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

function write(kind: "user" | "bundled", file: string, text: string): string {
  const folder = kind === "user" ? [".brimel", "craft-kb"] : ["resources", "craft-kb"];
  const path = join(library.home, ...folder, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

interface IndexedDocument {
  id: string;
  kind: string;
  type: string;
  name: string;
  tags: string | null;
  summary: string | null;
  model: string | null;
}

const indexed = () =>
  library.database
    .getDb()
    .prepare<[], IndexedDocument>(
      `SELECT craft_id AS id, source_kind AS kind, craft_type AS type, name, tags, summary_text AS summary, model
       FROM tessary_craft_entry ORDER BY craft_id`,
    )
    .all();
const vectorIds = () =>
  library.database.getDb().prepare("SELECT vector_id FROM tessary_craft_vec ORDER BY vector_id").pluck().all();

// The rows cover a byte order mark and a full-width comma between tags; values of the wrong type,
// which are dropped, with the level-one heading preferred to an earlier smaller one; and front
// matter that is no valid YAML, after which the defaults apply and the body survives.
it.each([
  [
    "\uFEFF---\nid: 节奏\ntags: a, b，c\n---\n正文",
    { craftId: "节奏", name: "节奏", tags: ["a", "b", "c"], body: "正文" },
  ],
  ["---\ntags: [a, 3, ' ']\ncraft_type: 3\n---\n## 小\n# 大", { craftId: "文件", name: "大", tags: ["a"] }],
  ["---\nid: [\n---\n正文", { craftId: "文件", craftType: "uncategorized", body: "正文", source: null }],
])("reads %j", (content, document) => {
  expect(parseCraftMd(content, "文件.MD")).toMatchObject(document);
});

it("keeps the index in step with the folders, and embeds only what is new", async () => {
  const { documents, provider, cards, addCard, logged } = library;
  provider.model = "embedder";
  const texts: string[] = [];
  provider.embed = async (_, asked) => {
    texts.push(...asked);
    return asked.map(vectorFor);
  };
  const { cardId } = addCard("甲");
  await cards.reviewCraftCard(cardId, "verify");
  // Forgets the text embedded for the card, so that the count below is of documents alone.
  texts.length = 0;

  write("user", "伏笔.md", "---\ncraft_type: fubi\nsummary: 埋与收\n---\n# 伏笔\n先埋后收");
  for (const file of ["一.md", "research/二.md"]) write("user", file, "---\nid: 双\n---\n同名的两篇");
  // An id with the prefix of a card would overwrite that card's row, so this file must not be
  // indexed.
  write("user", "假卡.md", `---\nid: card:${cardId}\n---\n冒名`);
  const gone = write("user", "旧.md", "旧文");
  write("bundled", "对白.md", "内置");
  const own = write("user", "对白.md", "内置");
  await documents.scanAndReindexCraftKb();

  const card = expect.objectContaining({ id: `card:${cardId}`, kind: "craft_card", name: "甲" });
  const plain = { type: "uncategorized", tags: null, summary: null, model: "embedder" };
  expect(indexed()).toEqual([
    card,
    { ...plain, id: "伏笔", kind: "user", type: "fubi", name: "伏笔", summary: "埋与收" },
    { ...plain, id: "双", kind: "user", name: "双" },
    { ...plain, id: "对白", kind: "user", name: "对白" },
    { ...plain, id: "旧", kind: "user", name: "旧" },
  ]);
  expect(logged).toContainEqual(expect.objectContaining({ craftId: "双", msg: expect.stringContaining("duplicate") }));
  // Four documents with two texts each, body and identity: 伏笔, one 双, 旧 and the author's 对白. The
  // second 双, the false card and the shipped 对白 cost nothing.
  expect(texts).toHaveLength(8);
  expect(texts).toContain("伏笔\nfubi\n埋与收");

  rmSync(gone);
  rmSync(own);
  await documents.scanAndReindexCraftKb();
  // The shipped text is the same, yet it is another document now.
  expect(indexed().map(({ id, kind }) => `${id} ${kind}`)).toEqual([
    `card:${cardId} craft_card`,
    "伏笔 user",
    "双 user",
    "对白 bundled",
  ]);
  const withBoth = ["伏笔", "双", "对白"].flatMap((id) => [`${id}#body`, `${id}#identity`]);
  expect(vectorIds()).toEqual([`card:${cardId}#claim`, ...withBoth]);
  texts.length = 0;
  await documents.scanAndReindexCraftKb();
  expect(texts).toEqual([]);
});

it("finds a document by its words alone while it has not both of its vectors", async () => {
  const { documents, provider } = library;
  provider.model = "embedder";
  // The body gets a fitting vector while the identity text, which begins with the name, gets one
  // of two numbers and is refused. One good vector is not enough: neither is stored and model
  // stays null.
  provider.embed = async (_, texts) => texts.map((text) => (text.startsWith("节奏") ? [1, 2] : vectorFor(text)));
  write("user", "节奏.md", "快慢相间");
  await documents.scanAndReindexCraftKb();
  expect([indexed(), vectorIds()]).toMatchObject([[{ id: "节奏", model: null }], []]);

  provider.embed = async (_, texts) => texts.map(vectorFor);
  // The file is the same as before; it is tried again because a row without vectors keeps no
  // content hash.
  await documents.scanAndReindexCraftKb();
  expect(indexed()).toMatchObject([{ model: "embedder" }]);
});

it("lets no slow answer bring back a document that is gone", async () => {
  const { documents, provider } = library;
  provider.model = "embedder";
  const file = write("user", "节奏.md", "快慢相间");
  const embedding = answeredLater<[unknown, readonly string[]], number[][]>();
  provider.embed = embedding.request;
  const scan = documents.scanAndReindexCraftKb();
  // Waits until the first scan hangs in its embedding call, so that the file vanishes while that
  // answer is outstanding.
  await expect.poll(() => embedding.asked.length).toBe(1);
  provider.embed = async (_, texts) => texts.map(vectorFor);
  rmSync(file);
  const next = documents.scanAndReindexCraftKb();
  await embedding.asked[0]?.answer([vectorFor("快慢相间")]);
  await Promise.all([scan, next]);
  // Both scans have ended by now, so this one sees any row that the slow answer wrote and removes
  // it as an orphan.
  await documents.scanAndReindexCraftKb();
  expect(indexed()).toEqual([]);
});

it("rebuilds everything for another model, once for all who ask", async () => {
  const { documents, provider, cards, addCard, database } = library;
  await expect(documents.reindexAllCraft()).rejects.toThrow("no embedding model configured");
  provider.model = "embedder";
  expect(await documents.reindexAllCraft()).toEqual({
    reindexed: 0,
    dimChanged: false,
    newDim: null,
    cardsReembedded: 0,
  });

  // Has no text, so it counts as reindexed below but ends with no model and no vectors.
  write("user", "空.md", "");
  write("user", "节奏.md", "快慢相间");
  const { cardId } = addCard("甲");
  await cards.reviewCraftCard(cardId, "verify");
  await documents.scanAndReindexCraftKb();
  provider.model = "short";
  const asked: string[] = [];
  provider.embed = async (_, texts) => {
    asked.push(...texts);
    return texts.map((text) => vectorFor(text).slice(0, 8));
  };
  const rebuilds = await Promise.all([documents.reindexAllCraft(), documents.reindexAllCraft()]);
  expect(rebuilds[0]).toEqual({ reindexed: 2, dimChanged: true, newDim: 8, cardsReembedded: 1 });
  // The very same object: the second caller joined the rebuild under way instead of starting
  // another.
  expect(rebuilds[1]).toBe(rebuilds[0]);
  expect(asked[0]).toBe("快慢相间");
  expect(getCurrentCraftVecDim(database.getDb())).toBe(8);
  expect(indexed().map(({ model }) => model)).toEqual(["short", null, "short"]);
  expect(vectorIds()).toEqual([`card:${cardId}#claim`, "节奏#body", "节奏#identity"]);

  provider.embed = async () => [];
  await expect(documents.reindexAllCraft()).rejects.toThrow(
    "reindexAllCraft: embedding probe failed - cannot determine new model dim: ",
  );
  // The probe has to come before anything is dropped: after its failure the vectors of the last
  // rebuild are still there.
  expect(vectorIds()).toHaveLength(3);
});

it("pays for a rebuild only when the vectors do not fit the model", async () => {
  const { documents, provider, cards, addCard, database } = library;
  const asked: string[] = [];
  let length = 1024;
  provider.embed = async (_, texts) => {
    // Probe texts are not counted as a cost. The rest is noted before the throw, so a refused text
    // counts too.
    asked.push(...texts.filter((text) => text !== DIM_PROBE_TEXT));
    if (texts.includes("太长")) throw new Error("This text is too long");
    return texts.map((text) => vectorFor(text).slice(0, length));
  };
  // Answers the shared array, which the next call empties, so each result has to be checked before
  // renewing again.
  const renew = async (model?: string) => {
    provider.model = model;
    asked.length = 0;
    await documents.renewStaleVectors();
    return asked;
  };
  write("user", "节奏.md", "快慢相间");
  write("user", "长.md", "太长");
  const { cardId } = addCard("甲");
  expect(await renew()).toEqual([]);
  // The documents are not scanned yet, so the card's claim is all there is to embed.
  expect(await renew("embedder")).toEqual(["甲"]);
  await documents.scanAndReindexCraftKb();
  // 长 still has no vectors, yet one text that the provider refuses must not set off a rebuild at
  // each call.
  expect(await renew("embedder")).toEqual([]);

  expect(await renew("another")).toContain("快慢相间");
  expect(indexed().map(({ model }) => model)).toEqual(["another", null]);
  expect(cards.getCraftCardRow(cardId)).toMatchObject({ claimModel: "another" });
  expect(await renew("another")).toEqual([]);

  // The same name, but the provider has changed what it answers.
  length = 8;
  expect(await renew("another")).toContain("快慢相间");
  expect(getCurrentCraftVecDim(database.getDb())).toBe(8);
  expect(await renew("another")).toEqual([]);
});

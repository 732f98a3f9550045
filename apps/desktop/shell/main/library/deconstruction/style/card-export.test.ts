/*
 * Checks how a style found by a job gets into the style card of a project. The first half calls
 * the pure merge on strings and compares whole cards, running it again to show that a repeated
 * export changes nothing. The second half runs the export on a real folder and database that are
 * opened anew before each test, and looks at the card, its history and the refusals.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DeconStylePayload } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { createAllowedPaths } from "../../../ground/path-safety/allowed-paths";
import { createProjectRepository } from "../../../workspace/project-registry/project-repository";
import { exportStyleDecon, mergeDeconStyleCard, type StyleExportNeeds } from "./card-export";

/**
 * The quoted line looks like a section heading. A merge that ignored fences would split the
 * excerpt there on the next export.
 */
const EXCERPT = "```text\n## 这一行是原文\n```";
/**
 * The blank after the voice text is deliberate: the merge trims it, and the expected cards show it
 * gone.
 */
const sections = { voice: "冷眼。 ", stats: "- 12", excerpt: EXCERPT, appendix: "来源：《书》" };
const merge = (card: string | undefined, given: DeconStylePayload["sections"] = sections) =>
  mergeDeconStyleCard(card, { sections: given }, "书");
/**
 * The tail of every expected card below: the three sections that are missing from the old card, in
 * their fixed order, with two blank lines between parts.
 */
const NEW_SECTIONS = `## ② 机械统计\n\n- 12\n\n\n## ⑬ 节选（few-shot）\n\n${EXCERPT}\n\n\n## ⑭ 原文附录\n\n来源：《书》\n`;

test("a new card begins with what it is for", () => {
  // A card of blanks counts as no card and gets the header too.
  for (const card of [undefined, " \n"]) {
    const { content, writtenSections } = merge(card);
    expect(writtenSections).toEqual(["voice", "stats", "excerpt", "appendix"]);
    expect(content).toBe(`# 风格卡片

> 本卡管「像谁」（正面画像）；varbeck 管「不像 AI」（负面清单）——两者互补。
> 本卡由拆书风格维导出生成（来源《书》）——再次导出按语义节替换，手写节保留。


## ① 声音画像\n\n冷眼。\n\n\n${NEW_SECTIONS}`);
  }
});

// Old headings are recognised without their number and come back with it. A section without new
// text, such as the dialogue here, stays, and so does a second section of a kind that has already
// been written.
test.each([
  [
    "replaces a section in its place",
    "我写的话\n\n## 声音画像\n旧\n## 我的笔记\n\n留着\n",
    `我写的话\n\n\n## ① 声音画像\n\n冷眼。\n\n\n## 我的笔记\n留着\n\n\n${NEW_SECTIONS}`,
  ],
  ["keeps a card without sections", "只有一段\n", `只有一段\n\n\n## ① 声音画像\n\n冷眼。\n\n\n${NEW_SECTIONS}`],
  [
    "keeps what it does not know, and a second section of a kind",
    "## 声音画像\n旧\n## 声音画像二\n二\n### 小节\n## 对话\n短\n## 空",
    `## ① 声音画像\n\n冷眼。\n\n\n## 声音画像二\n二\n### 小节\n\n\n## 对话\n短\n\n\n## 空\n\n\n${NEW_SECTIONS}`,
  ],
  [
    "closes a quotation that was left open",
    "## 我的笔记\n```\n抄来的一段\n## 对话",
    `## 我的笔记\n\`\`\`\n抄来的一段\n## 对话\n\`\`\`\n\n\n## ① 声音画像\n\n冷眼。\n\n\n${NEW_SECTIONS}`,
  ],
])("%s", (_, card, content) => {
  expect(merge(card).content).toBe(content);
  // The result is fed in again, so its own headings, gaps and fences must survive unchanged.
  expect(merge(content).content).toBe(content);
});

test("the same export again changes nothing, whatever the excerpt quotes", () => {
  // The first real heading also occurs inside the fence. A plain search would find the quoted one
  // and cut the opening passage off in the middle of the quotation.
  const { content } = merge("```\n## 禁则\n```\n## 禁则\n手写");
  expect(content.startsWith("```\n## 禁则\n```\n\n\n## 禁则\n手写\n\n\n")).toBe(true);
  expect(merge(content).content).toBe(content);
});

let desk: DeconstructionDesk;
let needs: StyleExportNeeds;
let project: { projectDir: string; projectId: string };
const card = () => join(project.projectDir, "settings/style.md");
const send = (projectId = project.projectId) => exportStyleDecon({ jobId: desk.jobId, projectId }, needs);

beforeEach(async () => {
  desk = await openDeconstructionDesk({ dimensions: ["style"] });
  const { library, records, jobId, materialId } = desk;
  project = library.addProject("新书");
  const allowedPaths = createAllowedPaths(join(library.home, "elsewhere"));
  // Only this project's folder is opened for writing here. The refusal test relies on that when it
  // adds a second project.
  allowedPaths.allowPath(project.projectDir);
  const projectRepository = createProjectRepository(library.database);
  needs = { records, projectRepository, allowedPaths, log: library.log };
  const span = { chapterIndex: 0, charStart: 0, charEnd: 1, paraStart: 0, paraEnd: 1 };
  const payload: DeconStylePayload = { sections, excerptAnchors: [span], bookTitle: null, materialId };
  // The stored payload has no book title, so the card must fall back on the title for unnamed
  // material.
  records.upsertDeconProduct({ jobId, pass: "p4:style", unit: "all", payload, updatedAt: "2031-01-01" });
});
afterEach(() => desk.close());

test("the author's card lies in the history before it is changed, and keeps its words in any encoding", async () => {
  expect(await send()).toMatchObject({ ok: true, writtenSections: ["voice", "stats", "excerpt", "appendix"] });
  expect(readFileSync(card(), "utf8")).toContain("《未命名材料》");

  // "## 笔记" and "多用短句，少用长句。" in GBK.
  const gbk = Buffer.from("232320b1cabcc70a0ab6e0d3c3b6cc bee4a3acc9d9d3c3b3a4bee4a1a30a".replace(" ", ""), "hex");
  // The card is now bytes that are not valid UTF-8. The export must decode them before merging, or
  // the author's words would be lost.
  writeFileSync(card(), gbk);
  expect(await send()).toMatchObject({ ok: true });
  expect(readFileSync(card(), "utf8")).toMatch(/^## 笔记\n多用短句，少用长句。\n\n\n## ① 声音画像/);
  const history = join(project.projectDir, ".brimel/history/settings/style.md");
  const versions = readdirSync(history).toSorted();
  // The history keeps the raw bytes and not the decoded text. Taking the last name after sorting
  // relies on version names that sort by age.
  expect(readFileSync(join(history, versions.at(-1) ?? ""))).toEqual(gbk);
  await send();
  // One export adds one version.
  expect(readdirSync(history)).toHaveLength(versions.length + 1);
});

// The cases follow the order of the checks in the export: missing id, unknown job, unknown
// project, forbidden path, then failures on the disk.
test("refuses what it cannot export, and writes nothing then", async () => {
  const refusal = (error: string, message: string) => ({ ok: false, error, message });
  expect(await exportStyleDecon({ jobId: desk.jobId }, needs)).toEqual(
    refusal("invalid-input", "decon:export-style 需要 {jobId, projectId}"),
  );
  expect(await exportStyleDecon({ jobId: "x", projectId: "y" }, needs)).toEqual(
    refusal("not-found", "拆解会话 x 不存在"),
  );
  expect(await send("nowhere")).toMatchObject({ error: "project-not-found" });
  const outside = desk.library.addProject("别处");
  expect(await send(outside.projectId)).toEqual(
    refusal("operation-failed", `Path outside allowed scope: ${join(outside.projectDir, "settings/style.md")}`),
  );

  // A folder now stands where the card should be, so it can be neither read nor replaced.
  mkdirSync(card(), { recursive: true });
  expect(await send()).toMatchObject({ error: "operation-failed" });
  rmSync(project.projectDir, { recursive: true });
  expect(await send()).toMatchObject({ error: "operation-failed" });
  // A deleted project must not come back as a folder that holds nothing but a style card, and the
  // forbidden project must not have gained a settings folder.
  expect([existsSync(project.projectDir), existsSync(join(outside.projectDir, "settings"))]).toEqual([false, false]);
});

/*
 * Checks the way from a model reply to a filed claim in three parts: reading the reply, building
 * the prompt, and finding the term. The first two need no storage and use one listed term as the
 * whole active list. The last one works on a craft library opened for each test, because ids and
 * names are looked up among the stored terms there.
 */
import type { CraftTerm } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type CraftLibrary, openCraftLibrary } from "../../../../../../../tests/support/craft-library";
import { parseDeconP6Response } from "./condense-claim";
import { buildDeconP6UserPrompt, DECON_P6_SYSTEM_PROMPT } from "./condense-prompt";
import { resolveDeconP6TermSelection, type TermSelection } from "./find-term";

const listed: CraftTerm = {
  termId: "term-1a2b3c4d",
  category: "fubi",
  name: "道具",
  status: "active",
  mergedInto: null,
  note: null,
};
/**
 * The object is wrapped in other text and the condensed sentence in blanks, so each case also
 * shows that both are stripped.
 */
const parse = (answer: object) =>
  parseDeconP6Response(`好的：${JSON.stringify({ condensed: " 先压后扬 ", ...answer })}。`, [listed]);
const filed = { category: "fubi", termId: listed.termId };

test("reads what a claim can be made of", () => {
  // The last line of the system prompt is its example reply. It must pass the parser and use the
  // id and category of the listed term, or the prompt would teach a form that is refused.
  const example = DECON_P6_SYSTEM_PROMPT.split("\n").at(-1) ?? "";
  expect(parseDeconP6Response(example, [listed])?.selection).toEqual({ kind: "known", ...filed });
  // Blank entries and numbers fall out of a list, and a string in place of a list gives an empty
  // one. A confidence of 0 is a valid value and must not turn into the default.
  expect(parse({ ...filed, points: ["一", " ", 2], scenarios: "处处", confidence: 0 })).toEqual({
    selection: { kind: "known", ...filed },
    claim: { condensed: "先压后扬", points: ["一"], scenarios: [], counterexamples: [] },
    tags: [],
    confidence: 0,
  });
  for (const confidence of [1.5, -0.1, "0.9"]) expect(parse({ ...filed, confidence })?.confidence).toBe(0.5);
});

// The first row has a listed id under the wrong category, which leaves it unresolved. A proposal
// takes precedence over an id, and a bad proposal spoils the reply even if a good id stands beside
// it. A proposal of null counts as none.
test.each<[object, TermSelection | undefined]>([
  [
    { ...filed, category: "renshe" },
    { kind: "unresolved-id", category: "renshe", termId: listed.termId },
  ],
  [
    { ...filed, proposedTerm: { category: "manzu", name: " 三层 " } },
    { kind: "proposed", category: "manzu", name: "三层" },
  ],
  [
    { ...filed, proposedTerm: null },
    { kind: "known", category: "fubi", termId: listed.termId },
  ],
  [{ ...filed, proposedTerm: { category: "aiqing", name: "三层" } }, undefined],
  [{ ...filed, proposedTerm: { category: "manzu", name: " " } }, undefined],
  [{ ...filed, category: "aiqing" }, undefined],
  [{ category: "fubi" }, undefined],
  [{ ...filed, condensed: " " }, undefined],
])("files a claim by %j", (answer, selection) => {
  expect(parse(answer)?.selection).toEqual(selection);
});

test("shows the finding with what the analyst has thought of it", () => {
  const evidence = [{ paraRange: { start: 3, end: 5 }, quote: "锅漏了" }];
  const candidate = { insight: "先压", elaboration: "再放", evidence, craftHint: { tags: ["悬念", "日常"] } };
  // The end of a range is exclusive, so 3 to 5 is shown as P3–P4. Parts of the hint that are
  // absent appear as "（无）" instead of being left out.
  expect(buildDeconP6UserPrompt({ bookTitle: "书", candidate, activeTerms: [listed] })).toBe(`【材料信息】
书名：书（拆书来源——主张的证据来自这本书）

【待整理的拆书发现】
结论：先压
展开：再放
证据引文：
- 「锅漏了」（段落 P3–P4）

【落卡提示（上游分析的归类建议——供参考，最终归类由你判）】
- 建议大类：（无）
- 词目提示：（无）
- 标签：悬念、日常

【active 词目清单（termId | 大类 | 词目名）】
term-1a2b3c4d | fubi | 道具`);
});

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

test("finds the term that a claim belongs under, or proposes it", () => {
  const { terms } = library;
  const resolve = (selection: TermSelection, hint?: string) => resolveDeconP6TermSelection(terms, selection, hint);
  terms.insertCraftTerm(listed);
  const merged: CraftTerm = { ...listed, termId: "term-00000001", name: "旧名", category: "manzu", status: "merged" };
  terms.insertCraftTerm({ ...merged, mergedInto: listed.termId });

  const live = { category: "fubi", termId: listed.termId };
  // The id exists in the library, so the stored category "fubi" replaces the "renshe" of the
  // reply.
  expect(resolve({ kind: "unresolved-id", category: "renshe", termId: listed.termId })).toEqual(live);
  // The proposed name belongs to a merged term, so the claim goes to the term it was merged into,
  // and nothing new is proposed.
  expect(resolve({ kind: "proposed", category: "manzu", name: "旧名" })).toEqual(live);
  expect(resolve({ kind: "proposed", category: "manzu", name: "新名" }).pendingTerm).toMatchObject({
    status: "pending",
    note: "拆书落卡归类提案（词表外命中，待人审核准/归并）",
  });
  const unknown: TermSelection = { kind: "unresolved-id", category: "qingxu", termId: "term-x" };
  const fallback = "拆书落卡归类降级提案（termId 清单外且库内无此词目，待人审核准/归并）";
  // For an id that the library does not know, the trimmed hint becomes the name of a pending term.
  // Without a usable hint the id itself serves as the name.
  expect(resolve(unknown, " 先抑后扬 ").pendingTerm).toMatchObject({ name: "先抑后扬", note: fallback });
  expect(resolve(unknown, " ").pendingTerm?.name).toBe("term-x");
});

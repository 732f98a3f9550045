/*
 * Checks what the draft writer is given: plan, cards, relations and settled decisions in its
 * prompt variables, and the text of the neighbouring chapters. The neighbours are read through a
 * chapter_read tool that each test replaces, and some tests add a temporary project folder.
 * Expected strings are spelled out in full where wording and order matter.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { useShippedPrompts } from "../../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import { keepWaitingChapter } from "../../chapter-candidates/waiting-chapters";
import { loadAgentPrompt } from "../../model-calls/agent-prompts";
import { toolRegistry } from "../../tools/tool-registry";
import { fetchNextOpening, fetchPreviousEnding } from "../story-reads/previous-ending";
import { castRelations } from "./cast-relations";
import { buildDraftWriterVars } from "./single-shot-writer";

useShippedPrompts();
// The tests spy on the shared toolRegistry, so a spy left in place would answer for the next test.
afterEach(() => vi.restoreAllMocks());

/**
 * Index 2 is missing on purpose: ep-3 has no direct predecessor and ep-1 no direct successor.
 */
const outlines = [0, 1, 3].map((index) => ({ id: `ep-${index}`, index }));

it("gives the writer the plan of the chapter and the cards of its people, without what the text must not tell", async () => {
  const card = (id: string, name: string, more: object = {}) => ({ id, type: "character", name, tags: [], ...more });
  // 贺四 comes in through the scene's assetRefs and 柳三娘 through her alias in the goal. 老秦 is named
  // in neither and gets no card line.
  const artifacts = {
    chapter_brief_input: { episodeId: "ep-1", brief: { goal: "三娘还信" } },
    episode_outlines: [{ id: "ep-1", index: 1, hook: "谁写的信", payoffs: ["船票"], foreshadowing: [] }],
    scene_graph: { nodes: [{ id: "s1", episodeId: "ep-1", storyTime: 1, lineTags: [], assetRefs: ["hesi"] }] },
    asset_cards: [
      card("qin", "老秦"),
      card("liu", "柳三娘", { basics: { aliases: ["三娘"], age: "" }, secrets: { truth: "她写的信" } }),
      card("hesi", "贺四", { summary: "摆渡人", voice: { speechStyle: "话少" }, details: { 生平: "长".repeat(2000) } }),
    ],
  };
  const decision = { id: "d", reason: "第三卷要他回来", risk: "穿帮", createdAt: "2026-01-01T00:00:00Z" };
  // The open decision must not show up among the decided ones.
  const story_decisions = [
    { ...decision, summary: "老秦没有死", status: "decided" },
    { ...decision, summary: "谁写的信", status: "open" },
  ];
  const variables = buildDraftWriterVars({ artifacts: { ...artifacts, story_decisions } });
  expect(variables.decidedDecisions).toBe("- 老秦没有死（第三卷要他回来）");
  // The 2000 characters of details exceed the 1200 a card may take, so that group is dropped and
  // the closing note points to get_entry. 柳三娘 loses her empty age and her secrets without a note,
  // since neither counts as a group that found no room.
  expect(variables.castCards).toBe(
    [
      '贺四（character）{"summary":"摆渡人","voice":{"speechStyle":"话少"}}（还有，用 get_entry 查）',
      '柳三娘（character）{"basics":{"aliases":["三娘"]}}',
    ].join("\n"),
  );
  expect(variables.episodePlan).toBe('{"payoffs":["船票"],"hook":"谁写的信"}');
  const relationship_graph = {
    nodes: ["qin", "liu", "hesi"].map((id) => ({ id: `n-${id}`, assetCardId: id })),
    edges: [
      { from: "n-hesi", to: "n-liu", relationType: "family", label: "表妹", visibility: "secret" },
      { from: "n-liu", to: "n-hesi", relationType: "debt" },
      { from: "n-hesi", to: "n-qin", relationType: "rivalry" },
    ],
  };
  // The edge to 老秦 falls away because he is not in the cast; an edge without a label is told by
  // its relationType.
  expect(castRelations(artifacts, relationship_graph)).toBe("贺四 → 柳三娘：表妹，旁人不知道\n柳三娘 → 贺四：debt");
  expect(castRelations(artifacts, undefined)).toBeUndefined();
  const { userTemplate } = await loadAgentPrompt("draft-writer-agent");
  // Compares in both directions: a placeholder without a variable fails, and so does a variable
  // the template never uses.
  expect(userTemplate.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(Object.keys(variables).sort());
});

it("lets the writer go on from the last paragraphs of the chapter before", async () => {
  const asked = answerTools({ chapter_read: () => undefined });
  // Reads text when it is called, so each assignment below changes what the chapter holds.
  const execute = vi.fn(async () => ({ title: "", output: `---\norder: 0\n---\n\n# 渡口\n\n${text}` }));
  // Fetched before the spy is set, because afterwards get returns the replacement.
  const tool = toolRegistry.get("chapter_read");
  let text = "船靠了岸。";
  vi.spyOn(toolRegistry, "get").mockImplementation(() => tool && { ...tool, execute });
  expect(await fetchPreviousEnding("/长夜", outlines, "ep-1")).toBe("# 渡口\n\n船靠了岸。");
  expect(execute).toHaveBeenLastCalledWith({ chapterId: "ep-0" }, expect.anything());

  text = `${"雨".repeat(900)}\n\n${"雾".repeat(600)}\n\n灯灭了。`;
  // Whole paragraphs are kept from the end: the 900 characters of rain no longer fit, and no part
  // of them is shown.
  expect(await fetchPreviousEnding("/长夜", outlines, "ep-1")).toBe(`${"雾".repeat(600)}\n\n灯灭了。`);
  text = "";
  expect(await fetchPreviousEnding("/长夜", outlines, "ep-1")).toBeUndefined();
  const planned = outlines.map((episode) => ({ ...episode, title: "渡口", summary: "船靠岸" }));
  // An empty chapter with a title and a summary is told as planned but unwritten, where the bare
  // outline gave undefined.
  expect(await fetchPreviousEnding("/长夜", planned, "ep-1")).toMatch(/《渡口》还没有写.*船靠岸/);
  // The first episode, one behind a gap in the numbering, and none at all.
  for (const first of ["ep-0", "ep-3", undefined]) {
    expect(await fetchPreviousEnding("/长夜", outlines, first)).toBeUndefined();
  }
  // The four calls are the four questions about ep-1; the loop asked for nothing.
  expect([execute.mock.calls.length, asked]).toEqual([4, []]);
});

it("lets the writer go on from chapters that were brought along, for which nothing is planned", async () => {
  const asked = answerTools({ chapter_read: () => ({ ok: false }) });
  const folder = mkdtempSync(join(tmpdir(), "previous-ending-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const chapters = ["第1章 渡口", "第2章 夜船"].map((id, at) => ({ id, title: id, sort_order: at, sections: [] }));
  // Written in reverse, so the chapter must be found by sort_order and not by its place in the
  // file. JSON is valid YAML, which spares a serialiser.
  writeFileSync(join(folder, "project.yaml"), JSON.stringify({ novel: { chapters: chapters.toReversed() } }));
  await fetchPreviousEnding(folder, [{ id: "ep-3", index: 2 }], "ep-3");
  // The episode at index 2 follows the chapter with sort_order 1, although no outline exists for
  // it.
  expect(asked.map(({ parameters }) => parameters)).toEqual([{ chapterId: "第2章 夜船" }]);
});

it("shows the writer how the next chapter begins, where it is written", async () => {
  const folder = mkdtempSync(join(tmpdir(), "next-opening-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const chapters = ["第1章", "第2章"].map((id, sort_order) => ({ id, title: id, sort_order, sections: [] }));
  const novel = { chapters, episode_chapters: { "ep-0": "第1章", "ep-1": "第2章" } };
  writeFileSync(join(folder, "project.yaml"), JSON.stringify({ novel }));
  const output = `# 夜船\n\n船靠了岸。\n\n${"雾".repeat(900)}`;
  const execute = vi.fn(async () => ({ title: "", output }));
  vi.spyOn(toolRegistry, "get").mockReturnValue({ id: "chapter_read", execute } as never);
  // The 900 characters of fog do not fit, so the opening ends with the paragraph before.
  expect(await fetchNextOpening(folder, outlines, "ep-0")).toBe("# 夜船\n\n船靠了岸。");
  expect(await fetchNextOpening(folder, outlines, "ep-1")).toBeUndefined();
  // One call for two questions, since nothing is planned after ep-1. The tool is asked by episode
  // id, not by the chapter's own id.
  expect(execute.mock.calls).toEqual([[{ chapterId: "ep-1" }, expect.anything()]]);
});

it("lets the writer go on from a text that was stopped before it had a chapter", async () => {
  answerTools({ chapter_read: () => ({ ok: false }) });
  const folder = mkdtempSync(join(tmpdir(), "previous-ending-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // chapter_read fails here, so the ending has to come from the waiting candidate.
  const data = { chapterId: "ep-0", episodeId: "ep-0", candidate: { content: "船沉了。" } };
  keepWaitingChapter(folder, { sessionId: "s", createdAt: new Date().toISOString(), data });
  expect(await fetchPreviousEnding(folder, outlines, "ep-1")).toBe("船沉了。");
});

/*
 * Follows a draft from the model's reply to the stored artifact, and the revision directives and
 * author's edits that change it. Most cases call the parsing and formatting functions directly
 * with small hand-made runs; the last one sends a whole run through the writer node with a mocked
 * model. The shared intent and scope make the difference between a revision of the whole chapter
 * and one of a single passage.
 */
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import type { GenerateFunction } from "../../contracts/model-call";
import { DEFAULT_PROMPTS_DIR, setPromptsBaseDir } from "../../model-calls/agent-prompts";
import { parseDraftOutput } from "./draft-output";
import { applyEditedDraft, recountDraftWordCount } from "./edited-draft";
import { formatRevisionFeedback, formatRevisionIntent } from "./revision-directive";
import { createDraftWriterNode } from "./single-shot-writer";

beforeAll(() =>
  setPromptsBaseDir(fileURLToPath(new URL("../../../../../apps/desktop/resources/prompts", import.meta.url))),
);
// The prompts folder is a module-wide setting, so it is put back after the last test.
afterAll(() => setPromptsBaseDir(DEFAULT_PROMPTS_DIR));

/**
 * The second locked item has an unknown authority and no evidence; it is expected to be told as a
 * soft lock.
 */
const intent = {
  change: { summary: "收紧对白", details: ["删解释", "留动作"] },
  lockedItems: [
    { field: "人称", authority: "hard", evidence: "“别改人称”" },
    { field: "雨", authority: "maybe" },
  ],
  rationale: { source: "user-directive", note: "作者要求" },
  provenance: { rawUserInstruction: "太啰嗦", compilerNote: "对白过长" },
};
/**
 * Spread into the intent, this makes it a passage revision; without it the whole chapter is meant.
 */
const scope = { anchor: { quote: "“鱼要凉了。”" } };

/**
 * The cast lets a test name just the artifacts it needs; the other fields of a run are absent.
 */
function runWith(artifacts: Record<string, unknown>) {
  return { artifacts } as RunSnapshot;
}

it("takes a chapter from the reply, and refuses one without prose", () => {
  const chapter = { title: "半截封皮", text: "灰堆是凉的。" };
  // Words before the JSON are skipped, the count "6" is coerced to 6, and the unknown member mood
  // is dropped.
  const reply = `写好了：\n${JSON.stringify({ ...chapter, wordCount: "6", mood: "冷" })}`;
  const draft = { stateKey: "draft.initial", artifact: { ...chapter, wordCount: 6 } };
  expect(parseDraftOutput(reply, runWith({}))).toEqual(draft);
  // With no former text, prose handed in as passageText is taken for the chapter.
  const misplaced = { title: chapter.title, text: "", passageText: chapter.text };
  expect(parseDraftOutput(JSON.stringify(misplaced), runWith({})).artifact).toEqual(chapter);
  // Whitespace alone counts as empty in both members.
  const empty = JSON.stringify({ title: "空", text: " ", passageText: "\n" });
  expect(() => parseDraftOutput(empty, runWith({}))).toThrow("draft-writer 输出 text 与 passageText 均空");
  expect(() => parseDraftOutput("写不出来", runWith({}))).toThrow(SyntaxError);
});

it.each([
  ["no title, and a count in words", '{"text":"他说：好。","wordCount":"约三千字"}'],
  ["quotation marks and line breaks as they are", '{"title":"鱼","text":"他说："好。"\n他走了。","wordCount":9,}'],
  ["the text at its end", '```json\n{"wordCount":9,"text":"他说："好。"\\n他走了。"}\n```'],
])("keeps a chapter whose reply has %s", (_case, reply) => {
  // The former title fills in where the reply has none, as in the first case.
  const { artifact } = parseDraftOutput(reply, runWith({ "draft.initial": { title: "鱼", text: "旧稿" } }));
  // The unescaped replies are cut at the known member names: text runs up to the wordCount key or,
  // when it comes last, to the closing brace, so inner quotation marks survive.
  const text = reply.includes("走了") ? '他说："好。"\n他走了。' : "他说：好。";
  expect(artifact).toMatchObject({ title: "鱼", text });
});

it("asks again for a chapter that breaks off", () => {
  // Without a closing brace the lenient reader gives up and JSON.parse throws, so half a chapter
  // is not stored.
  expect(() => parseDraftOutput('{"title":"鱼","text":"他说', runWith({}))).toThrow(SyntaxError);
});

it("shows the writer of one passage what stands around it", () => {
  const text = `${"雨".repeat(900)}船靠了岸。\n“鱼要凉了。”\n没有人应。`;
  const told = formatRevisionIntent({ ...intent, scope }, text);
  // The text before the quote is cut to its last 800 characters: 794 of rain, the five of 船靠了岸。
  // and the line break.
  expect(told).toMatch(/【前文】\n雨{794}船靠了岸。\n【后文】\n没有人应。\n【前后完】\n$/);
  expect(formatRevisionIntent({ ...intent, scope }, "“鱼要凉了。”")).toMatch(/【前文】\n（没有.+\n【后文】\n（没有/);
  // A quote that no longer occurs in the text has no surroundings to show.
  expect(formatRevisionIntent({ ...intent, scope }, "后来改过。")).not.toContain("【前文】");
});

it("keeps the chapter beside a rewritten passage", () => {
  const reply = JSON.stringify({ title: "", text: "", passageText: "“鱼凉了。”" });
  const former = { title: "鱼", text: "他说：“鱼要凉了。”", wordCount: 9 };
  const revise = (artifacts: Record<string, unknown>) => parseDraftOutput(reply, runWith(artifacts)).artifact;

  const passage = { revision_intent: { ...intent, scope } };
  // The former title and text stay while the new passage stands beside them. The old wordCount is
  // not carried over.
  expect(revise({ ...passage, "draft.initial": former })).toEqual({
    title: "鱼",
    text: former.text,
    passageText: "“鱼凉了。”",
  });
  // Without a former text the result is an error artifact, not an exception.
  expect(revise(passage)).toMatchObject({ error: true, message: expect.stringContaining("无 previousText") });
  // No scope means the whole chapter was asked for, so a lone passage is refused once a former
  // text exists.
  expect(() => revise({ revision_intent: intent, "draft.initial": former })).toThrow("整章");
});

it("puts a directive into words", () => {
  const passage = formatRevisionIntent({ ...intent, scope });
  expect(passage).toMatch(
    /^\n---\n【段落级改稿指令】\n【选区范围】.*\n“鱼要凉了。”\n【改什么】收紧对白\n【细化】删解释；留动作\n/,
  );
  expect(passage).toContain("\n  - [硬锁（用户原话）] 人称；依据：“别改人称”\n  - [软锁（AI 推断）] 雨\n【用户原话");
  expect(passage).toMatch(/\n【输出要求】.*passageText.*\n$/);

  const whole = formatRevisionIntent({ ...intent, change: { summary: "换结尾" }, lockedItems: [] });
  expect(whole).toMatch(/【范围】整章.*\n【改什么】换结尾\n【不改什么.*\n {2}（无锁定项）\n/);
  expect(formatRevisionIntent(intent, "灰堆是凉的。")).toMatch(/【上一稿】.*逐字照抄：\n灰堆是凉的。\n【上一稿完】\n$/);
  // The quote does not occur in this text, so the directive is the same as without any text.
  expect(formatRevisionIntent({ ...intent, scope }, "灰堆是凉的。")).toBe(passage);

  // A structural edit of the whole chapter gives no directive, while one with a scope still does.
  // The next check shows that the flag must be true itself, not merely a filled value.
  expect(formatRevisionIntent({ ...intent, structuralEdit: true })).toBe("");
  expect(formatRevisionIntent({ ...intent, structuralEdit: true, scope })).toBe(passage);
  expect(formatRevisionIntent({ ...intent, structuralEdit: "yes" })).toContain("【范围】");
  // A directive with a broken part is dropped whole, not told in part.
  for (const broken of [null, [], { ...intent, scope: {} }, { ...intent, lockedItems: undefined }]) {
    expect(formatRevisionIntent(broken)).toBe("");
  }
  expect([" ", undefined, 3].map(formatRevisionFeedback)).toEqual(["", "", ""]);
  expect(formatRevisionFeedback(" 结尾太急 ")).toMatch(/^\n---\n【改稿反馈】.+\n结尾太急\n$/);
});

it("puts the author's text in place of the draft and leaves the stored run as it was", () => {
  const stored = {
    "draft.initial": { title: "鱼", text: "旧", wordCount: 1, passageText: "段" },
    cast_declaration: {},
    research_brief: { brief: {}, suspended: { kind: "verify_exhausted" } },
  };
  // A deep copy, so a change inside a nested object would show in the comparison below.
  const before = structuredClone(stored);
  // The passage, the cast declaration and the suspended mark go, because they belonged to the
  // replaced text. The count is 4 for 雨停了。 as the wide space and line break are not counted,
  // though the text keeps them.
  expect(applyEditedDraft(stored, "雨停了。　\n")).toEqual({
    "draft.initial": { title: "鱼", text: "雨停了。　\n", wordCount: 4, isCorrected: true },
    research_brief: { brief: {} },
  });
  expect(stored).toEqual(before);
  // Without a stored draft none is made up from the author's text.
  expect(applyEditedDraft({ cast_declaration: {}, research_brief: { suspended: true } }, "雨")).toEqual({
    research_brief: {},
  });
  expect(recountDraftWordCount("三个字　\n\u00a0")).toBe(3);
});

it("writes a chapter in one answer, with everything the run knows in its prompt", async () => {
  const generate = vi.fn<GenerateFunction>(async () => ({
    content: '{"title":"鱼","text":"鱼凉了。"}',
    finishReason: "stop",
  }));
  const run = runWith({
    chapter_brief: { goal: "贺四认出笔迹" },
    chapter_brief_input: { episodeId: "e1" },
    scene_graph: {
      nodes: [
        { id: "s1", lineTags: [], episodeId: "e1" },
        { id: "s2", lineTags: [], episodeId: "e2" },
      ],
    },
    settings_context: "灵石分三品",
    style_context: "短句",
    revision_feedback: "结尾太急",
    revision_intent: intent,
  });
  const { artifact } = await createDraftWriterNode({ generate }).run({ requirement: "e1", run });
  expect(artifact).toEqual({ title: "鱼", text: "鱼凉了。" });

  const [call] = generate.mock.lastCall!;
  const prompt = call.messages[0]!.content;
  for (const part of ["贺四认出笔迹", '"id":"s1"', "灵石分三品", "短句", "结尾太急", "收紧对白"]) {
    expect(prompt).toContain(part);
  }
  // Scenes of another episode must stay out of the prompt.
  expect(prompt).not.toContain('"id":"s2"');
  // A leftover brace pair would mean a placeholder that was never filled.
  expect(prompt).not.toContain("{{");
  expect(call.systemPrompt).toContain("执笔人");
});

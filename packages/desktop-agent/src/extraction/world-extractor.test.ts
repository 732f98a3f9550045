/*
 * Checks the world extractor from its prompt to its parsed reply, using the shipped prompts and a
 * fake model. The first cases hold the prompt files to rules the code depends on: a common
 * beginning, known placeholders and examples that parse. The later ones cover the earlier state
 * shown to the model, unreadable and aborted calls, the story-time hint, and the clean-up of ids
 * and patches in a reply.
 */
import { type WorldPatchAxis, worldPatchAxisSchema } from "@tessary/shared-contracts";
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { loadAgentPrompt } from "../model-calls/agent-prompts";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { parseAxisExtraction } from "./axis-extraction";
import { buildExtractorVars, createWorldExtractorNode } from "./world-extractor";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});

afterEach(() => vi.restoreAllMocks());

const scene = (id: string, storyTime: number, episodeId: string, storyTimeLabel?: string) => ({
  id,
  storyTime,
  storyTimeLabel,
  episodeId,
  lineTags: [],
});
const chapter = (nodes: object[]) => ({
  artifacts: {
    "draft.initial": { title: "渡口", text: "夜船靠岸。" },
    chapter_brief_input: { episodeId: "ep1-13" },
    scene_graph: { nodes },
  },
});
/**
 * Scene s1 belongs to another episode, so its time 9 must not show up. The other two are out of
 * order on purpose: the hint keeps graph order and reads "42, 40".
 */
const run = chapter([scene("s1", 9, "ep1-1"), scene("s2", 42, "ep1-13"), scene("s3", 40, "ep1-13")]);

/**
 * The reply is a function, so that a case can throw from within the model call.
 */
function extract(axis: WorldPatchAxis, reply: () => string) {
  const generate = vi.fn<GenerateFunction>(async () => ({ content: reply(), finishReason: "stop" }));
  const node = createWorldExtractorNode(axis, { generate });
  return { generate, result: node.run({ requirement: "", run: run as unknown as RunSnapshot }) };
}

it("tells every axis the same up to the end of the chapter, so that providers keep it", async () => {
  const prompts = await Promise.all(
    worldPatchAxisSchema.options.map((axis) => loadAgentPrompt(`event-extractor-${axis}`)),
  );
  // Whatever comes before this marker, system prompt included, has to be identical for all axes;
  // what is particular to an axis belongs after it.
  const beginnings = prompts.map(({ system, userTemplate }) => system + userTemplate.split("【这次记")[0]);
  // One differing character in any of the prompts would make the set larger than 1.
  expect(new Set(beginnings).size).toBe(1);
  // The shared part must use exactly the variables the builder supplies, plus knownState, which
  // comes from elsewhere. Matches are not deduplicated, so a placeholder used twice would fail
  // too.
  expect(beginnings[0]?.match(/(?<=\{\{)\w+(?=\}\})/g)?.sort()).toEqual(
    [...Object.keys(buildExtractorVars(run)), "knownState"].sort(),
  );
});

it.each(worldPatchAxisSchema.options)("takes the %s prompt's own example whole", async (axis) => {
  const { userTemplate } = await loadAgentPrompt(`event-extractor-${axis}`);
  // Takes the sample prose and the sample answer out of the prompt itself. If the wording no
  // longer matches, example is empty and JSON.parse throws, so the case cannot pass without
  // checking anything.
  const [, text = "", example = ""] = /正文是：\n(.+)\n应交：\n([^\n]+)\n/s.exec(userTemplate) ?? [];
  const given = JSON.parse(example);
  const { generate, result } = extract(axis, () => example);
  const { stateKey, artifact } = await result;
  expect(stateKey).toBe(`world_events.${axis}`);
  expect(artifact).toMatchObject({ storyTime: given.storyTime, title: given.title });
  const { subjects, patches } = artifact as ReturnType<typeof parseAxisExtraction>;
  // Equal counts mean that the parser dropped or merged nothing of the example.
  expect([subjects.length, patches.length]).toEqual([given.subjects.length, given.patches.length]);
  // Each patch has to name a listed subject and quote words that occur in the sample prose.
  for (const { subjectId, grounding } of patches) {
    expect(subjects.map(({ id }) => id)).toContain(subjectId);
    expect(text).toContain(grounding);
  }
  expect(generate.mock.calls[0]?.[0].messages[0]?.content).toContain("【故事时间的线索】storyTime 42, 40\n");
});

it("shows the five of them what the ledger held of those in the text", async () => {
  // Stands in for the ledger and records the requests made to it. The third subject is not in the
  // chapter's text and must not reach the prompt.
  const asked = answerTools({
    build_world_snapshot: () => ({
      ok: true,
      snapshots: [
        {
          subjects: [
            { subjectId: "card-4", state: { condition: { 左手: "有一道刀口" } }, issueCount: 0 },
            { subjectId: "character:老秦", state: { with: "subject://card-4" }, issueCount: 0 },
            { subjectId: "character:柳三娘", state: { location: "临州" }, issueCount: 0 },
          ],
        },
      ],
    }),
  });
  // The empty answer is of no use, which does not matter here: only the prompt is looked at.
  const generate = vi.fn<GenerateFunction>(async () => ({ content: "", finishReason: "stop" }));
  // 贺四 is reached through the alias 四哥, while 老秦 has no card and is found by the name in the
  // subject id.
  const artifacts = {
    ...run.artifacts,
    "draft.initial": { text: "四哥替老秦系好了船。" },
    episode_outlines: [{ id: "ep1-13", index: 12 }],
    asset_cards: [{ id: "card-4", type: "character", name: "贺四", basics: { aliases: ["四哥"] } }],
  };
  for (const axis of worldPatchAxisSchema.options) {
    await createWorldExtractorNode(axis, { generate }).run({
      requirement: "",
      run: { ...run, artifacts, projectPath: "/长夜" } as unknown as RunSnapshot,
    });
    expect(generate.mock.lastCall?.[0].messages[0]?.content).toContain(
      '\n贺四 {"condition":{"左手":"有一道刀口"}}\n老秦 {"with":"subject://贺四"}\n正文又',
    );
  }
  // Five extractors lead to a single request. It asks for time 40, the smaller of the chapter's
  // two scene times, and its before matches the outline's index of 12.
  expect(asked).toEqual([
    {
      id: "build_world_snapshot",
      parameters: expect.objectContaining({ subjectIds: ["card-4"], ats: [40], before: 12 }),
    },
  ]);
});

it("costs the axis alone when the model gives nothing readable, but not when the run is stopped", async () => {
  const { generate, result } = extract("factional", () => "本章没有变化。");
  // The reply has no time, so 42 comes from the scenes. The unread mark tells this apart from a
  // chapter without changes.
  expect(await result).toEqual({
    stateKey: "world_events.factional",
    artifact: { storyTime: 42, title: "", subjects: [], patches: [], unread: true },
  });
  // An unreadable reply is asked for once more before the axis gives up.
  expect(generate).toHaveBeenCalledTimes(2);
  const stop = () => {
    throw createAbortError();
  };
  // An abort rejects the run instead of turning into an empty artifact.
  await expect(extract("factional", stop).result).rejects.toMatchObject({ name: "AbortError" });
});

it("gives the time of the story as the scenes tell it", () => {
  const hint = (nodes: object[]) => buildExtractorVars(chapter(nodes)).storyTime;
  expect(hint([])).toBe("（scene_graph 未提供本章场的故事时间线索）");
  // Labels take the place of numbers as soon as some scene has one, and the scene without a label
  // is passed over.
  expect(hint([scene("s1", 1, "ep1-13", "立冬"), scene("s2", 2, "ep1-13"), scene("s3", 3, "ep1-13", "次日")])).toBe(
    "立冬 / 次日",
  );
  // Without artifacts the template still gets texts to fill in, not undefined.
  expect(buildExtractorVars({ artifacts: {} })).toMatchObject({
    draftText: "",
    sceneGraph: "[]",
    episodeId: "（未提供）",
  });
});

it("keeps what is valid of a reply, under the ids of the story", () => {
  // The extras are spread last, so a case can override the op or add fields.
  const patch = (subjectId: string, more: object = {}) => ({ subjectId, path: "/knows/账册", op: "replace", ...more });
  // Mixes valid entries with a subject that has no type, a patch without a subject and one with an
  // unknown op.
  const reply = {
    storyTime: 42,
    title: "渡口",
    subjects: [
      { id: "lin", type: "Character" },
      { id: "Lin", type: "character", name: "林风" },
      { id: "a-yuan", type: "character", sourceCardId: "card-7" },
      { id: "nobody" },
    ],
    patches: [
      patch("lin", { axis: "physical", grounding: "他合上账册", value: "subject://a-yuan" }),
      { path: "/knows/账册", op: "replace" },
      patch("a-yuan", { op: "rename" }),
      patch("a-yuan"),
      ...Array.from({ length: 130 }, () => patch("zhou")),
    ],
  };
  const { subjects, patches } = parseAxisExtraction(
    `见下：\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\`\n以上。`,
    "cognitive",
  );
  // "lin" and "Lin" are merged into one subject, which keeps the first type and takes the name
  // from the second. Its id gets the type as prefix, while a subject with a source card goes by
  // the card's id.
  expect(subjects).toEqual([
    { id: "character:lin", type: "Character", name: "林风" },
    { id: "card-7", type: "character", sourceCardId: "card-7" },
  ]);
  // Two good patches and 130 for zhou make 132, of which the first 100 are kept.
  expect(patches).toHaveLength(100);
  // The axis that was asked for replaces the "physical" in the reply. Subject ids follow the
  // renaming above, and zhou, who is not in the subject list, keeps the id as given.
  expect(patches.slice(0, 3)).toEqual([
    { ...patch("character:lin"), axis: "cognitive", grounding: "他合上账册", value: "subject://a-yuan" },
    { ...patch("card-7"), axis: "cognitive" },
    { ...patch("zhou"), axis: "cognitive" },
  ]);
  // With a fractional storyTime the parser throws; it does not round.
  expect(() => parseAxisExtraction('{"storyTime":4.5,"title":"渡口"}', "cognitive")).toThrow();
});

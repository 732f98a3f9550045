/*
 * Feeds the reply parsers text as a model might send it: fenced, wrapped in remarks, cut off or
 * partly invalid. The director's readers drop bad items and fall back to empty results, whereas
 * adjudication and revision intent give undefined when the reply as a whole does not qualify. A
 * closing property test joins random fragments to show that none of the parsers throws or invents
 * a result.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { parseAdjudication } from "./adjudication-reply";
import { parseDirectorEmotion, parseDirectorInfoRelease, parseDirectorStoryDecisions } from "./director-replies";
import { parseRevisionIntent } from "./revision-intent";

const fence = (value: unknown, label = "json") => `\`\`\`${label}\n${JSON.stringify(value, null, 2)}\n\`\`\``;
const json = JSON.stringify;

const entry = (sceneRef: string) => ({ sceneRef, directive: { mode: "reveal_first", actions: ["plant"] } });
/**
 * An empty list of actions makes the directive invalid, so this entry has to be dropped wherever
 * it appears.
 */
const idle = { sceneRef: "s0", directive: { mode: "reveal_first", actions: [] } };

// A block whose entries are all invalid counts as no find, so the search goes on to the object
// behind it. In the cut reply, the 12 lost characters include the closing brackets of the entry,
// the list and the object, which leaves nothing that parses.
test.each<[string, string, string[]]>([
  ["nothing", " \n", []],
  [
    "a block between remarks",
    `好的【见下】\n${fence({ entries: [entry("s1"), idle, entry("s2")] })}\n以上。`,
    ["s1", "s2"],
  ],
  ["a bare list", json([entry("s1"), {}]), ["s1"]],
  ["an object after a block without valid entries", `${fence([idle])}[改]${json({ entries: [entry("s1")] })}`, ["s1"]],
  ["the last of several objects", `${json({ entries: [entry("s1")] })}{}${json({ entries: [entry("s2")] })}{}`, ["s2"]],
  ["the key in prose", '我没有 "entries" 可给 {', []],
  ["a reply cut in the middle", fence({ entries: [entry("s1")] }).slice(0, -12), []],
])("information release in %s", (_, reply, scenes) => {
  expect(parseDirectorInfoRelease(reply).map(({ sceneRef }) => sceneRef)).toEqual(scenes);
});

test("an emotion target counts without points, and a bad one costs only itself", () => {
  const joy = { v: 0.8, a: 0.2, d: 0 };
  // A v of 2 is out of range, which invalidates the whole target but must leave the points beside
  // it intact.
  const beyond = { vad: { ...joy, v: 2 } };
  const point = { refId: "s1", sceneVad: joy };
  const found = { emotionPoints: [{ refId: "s1", sceneVad: joy, characters: [] }] };
  expect(parseDirectorEmotion(fence({ emotionTarget: { vad: joy } }))).toEqual({
    emotionPoints: [],
    emotionTarget: { vad: joy },
  });
  expect(parseDirectorEmotion(fence({ emotionPoints: [point, {}], emotionTarget: beyond }))).toEqual(found);
  // The first block yields neither a target nor points, so the reader moves on to the later
  // object.
  expect(parseDirectorEmotion(fence({ emotionTarget: beyond }) + json({ emotionPoints: [point] }))).toEqual(found);
  expect(parseDirectorEmotion("情绪平稳")).toEqual({ emotionPoints: [] });
});

test("only decisions that are new to the project are taken, in the director's name", () => {
  const decision = (id: string, summary = "他是谁") => ({ id, summary, reason: "悬念", risk: "泄底" });
  // One draft should survive: the known id is skipped, the second "new" loses to the first, and
  // the last item lacks required fields. The survivor's source is overwritten and its
  // relatedEpisodeId removed.
  const payload = {
    storyDecisions: [
      decision("known"),
      { ...decision("new"), source: "user", relatedEpisodeId: "e1" },
      decision("new", "重复"),
      { id: "bad" },
    ],
  };
  const read = (reply: string) => parseDirectorStoryDecisions(reply, new Set(["known"]));
  const taken = [{ ...decision("new"), source: "director", status: "open", alternatives: [] }];
  expect(read(`本章无事。{甲}\n${json(payload)}\n以上。`)).toEqual(taken);
  expect(read(fence({ entries: [] }) + fence(payload))).toEqual(taken);
  // Unfenced decisions are not found once another object follows them, although a separate block
  // ahead of them does no harm.
  expect(read(json(payload) + json({ entries: [] }))).toEqual([]);
  expect(read(json({ storyDecisions: [decision("known")] }))).toEqual([]);
});

const option = (label: string) => ({ label, reason: "理由" });
/**
 * The blank label and the number are dropped, leaving two options, which is also the most that is
 * kept: a third valid one is cut off in the first case below. With only one option the advice is
 * rejected.
 */
const advice = {
  analysis: " 可以 ",
  recommendation: " ACCEPT ",
  options: [option(" "), option("甲"), 1, option("乙")],
};

test.each<[string, string, string[] | undefined]>([
  ["sound advice", json({ ...advice, options: [...advice.options, option("丙")] }), ["甲", "乙"]],
  ["advice amid remarks", `建议如下：${json(advice)}。`, ["甲", "乙"]],
  ["one option", json({ ...advice, options: [option("甲")] }), undefined],
  ["another recommendation", json({ ...advice, recommendation: "rewrite" }), undefined],
  ["no analysis", json({ ...advice, analysis: " " }), undefined],
  ["two pieces of advice", json([advice, advice]), undefined],
])("adjudication with %s", (_, reply, labels) => {
  const adjudication = parseAdjudication(reply);
  expect(adjudication?.options.map(({ label }) => label)).toEqual(labels);
  if (labels) {
    expect(adjudication).toMatchObject({ analysis: "可以", recommendation: "accept", recommendationReason: "" });
  }
});

const intent = {
  change: { summary: "改写开头" },
  lockedItems: [],
  rationale: { source: "user-directive", note: "" },
  provenance: { rawUserInstruction: "开头太慢", compilerNote: "" },
};

// Unlike the director's readers, this one does not search past a faulty block or a leading object
// for a valid intent further on. Details may be absent but not empty, while an empty lockedItems
// is accepted.
test.each<[string, string, boolean]>([
  ["in a block", `好的。${fence(intent, "")}`, true],
  ["amid remarks", `好的。${json(intent)}`, true],
  ["under another label, found by its braces", fence(intent, "JSON"), true],
  ["behind a faulty one in a block", fence({ ...intent, change: {} }) + json(intent), false],
  ["behind another object", json({}) + json(intent), false],
  ["with an empty list of details", json({ ...intent, change: { summary: "改写", details: [] } }), false],
  ["with an unknown authority", json({ ...intent, lockedItems: [{ field: "视角", authority: "medium" }] }), false],
])("a revision intent %s", (_, reply, found) => {
  expect(parseRevisionIntent(reply)).toEqual(found ? intent : undefined);
});

// The fragments can form brackets, fences and the keys that the readers look for, but never a
// complete valid item, so the empty result is right for every combination.
test("no reply is too broken to be read", () => {
  const pieces = [
    "{",
    "}",
    "[",
    "]",
    "```",
    "json",
    '"entries":',
    '"emotionPoints":',
    "storyDecisions",
    '"',
    ",",
    "\n",
    "甲",
  ];
  const replies = fc.array(fc.constantFrom(...pieces)).map((parts) => parts.join(""));
  fc.assert(
    fc.property(replies, (reply) => {
      expect(parseDirectorInfoRelease(reply)).toEqual([]);
      expect(parseDirectorEmotion(reply)).toEqual({ emotionPoints: [] });
      expect(parseDirectorStoryDecisions(reply, new Set())).toEqual([]);
      expect(parseAdjudication(reply) ?? parseRevisionIntent(reply)).toBeUndefined();
    }),
  );
});

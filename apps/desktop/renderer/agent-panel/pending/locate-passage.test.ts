/*
 * Checks how a passage quoted by an agent is found again in a text, and how the author's own
 * selection settles doubtful cases. The first group runs from plain and normalised search through
 * `locatePassage` and its fallbacks to the excerpts. The second covers the search through earlier
 * messages for an anchor, and the comparison of wording it rests on.
 */
import { buildSelectionAnchor, diceSimilarity } from "@tessary/shared-contracts";
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { locatePassage, makeExcerpt } from "./locate-passage";
import { isLikelySamePassage, recoverSelectionAnchorFromMessages } from "./recover-anchor";
import { findAllOccurrenceRanges, findLineEndingNormalizedRanges } from "./text-normalisation";

describe("finding a passage again", () => {
  // The last column is a slice of the original text, so `\r` and blank lines must survive in it
  // although the search ignored them. The row with both at once is mapped back twice: over the
  // joined blank lines, then over the line endings.
  test.each([
    ["across Windows line endings", "一\r\n二\r\n三", "一\n二", "一\r\n二"],
    ["given with Windows line endings", "零\n一\n二", "一\r\n二", "一\n二"],
    ["given with a blank line that the text lacks", "零\n一\n二", "一\n\n二", "一\n二"],
    ["without the blank lines of the text", "零\n一\n \t\n\n二三", "一\n二", "一\n \t\n\n二"],
    ["with both at once", "零\r\n一\r\n\r\n二\r\n三", "一\n二", "一\r\n\r\n二"],
    ["but not without its indentation", "一\n  二", "一\n二", undefined],
  ])("%s", (_case, content, passage, found) => {
    const ranges = findAllOccurrenceRanges(content, passage);
    expect(ranges.map(({ from, to }) => content.slice(from, to))).toEqual(found === undefined ? [] : [found]);
  });

  test("counts overlapping places; normalisation is asked only where the plain search found nothing", () => {
    expect(findAllOccurrenceRanges("哈哈哈", "哈哈")).toEqual([
      { from: 0, to: 2 },
      { from: 1, to: 3 },
    ]);
    expect(findAllOccurrenceRanges("", "")).toEqual([]);
    // One place reads exactly as asked, so the normalised search gives up, even though a second
    // place differs only in its line ending.
    expect(findLineEndingNormalizedRanges("一\n二 一\r\n二", "一\n二")).toEqual([]);
  });

  // The first 他笑了 stands at 3 to 6, the second at 110 to 113, too far apart for their excerpts to
  // overlap.
  const twice = `清晨，他笑了。${"，雨一直下".repeat(20)}夜里，他笑了。门开了。`;
  const second = twice.lastIndexOf("他笑了");

  test("asks the author when a passage stands in several places and nothing tells them apart", () => {
    expect(locatePassage(twice, "他笑了")).toEqual({
      status: "ambiguous",
      candidates: [
        { from: 3, to: 6, excerpt: `${twice.slice(0, 30)}…` },
        { from: second, to: second + 3, excerpt: `…${twice.slice(second - 24)}` },
      ],
    });
  });

  test("takes the place that the author had selected", () => {
    const anchor = buildSelectionAnchor(twice, "他笑了", second, second + 3);
    expect(locatePassage(twice, "他笑了", anchor)).toEqual({ status: "unique", from: second, to: second + 3 });
    // The passage itself is gone, so the anchor's differing quote is searched instead. It occurs
    // once, and no scoring is needed.
    expect(locatePassage(twice, "早已改掉的话", { ...anchor, quote: "门开了" })).toMatchObject({
      status: "unique",
      from: twice.indexOf("门开了"),
    });
  });

  test("takes a rewrite of the whole text for what it is", () => {
    const chapter = Array.from({ length: 40 }, (_, at) => `第${at}天，海上起了雾。`).join("\n");
    const edited = chapter.replace("第7天", "第八天的清晨");
    expect(locatePassage(edited, chapter)).toEqual({ status: "unique", from: 0, to: edited.length });
    // Without white space the cut passage has 183 units against 433, a ratio of about 0.42 where a
    // whole rewrite needs 0.85.
    expect(locatePassage(edited, chapter.slice(0, 200))).toMatchObject({ status: "not-found" });
  });

  test("proposes the three most similar lines, strictly above a fifth", () => {
    const content = "海上起了大雾\n\n毫不相干\n海上起了雾\n海上起雾了吗\n雾海上起了雾霭";
    // By shared pairs these score 8/9, 8/11 and 6/10; 海上起雾了吗 reaches 4/10 and drops out as the
    // fourth. With no padding, "…" stands right at the edges of the line.
    expect(locatePassage(content, "海上起了雾。")).toEqual({
      status: "not-found",
      candidates: [
        { from: 13, to: 18, excerpt: "…海上起了雾…" },
        { from: 26, to: 33, excerpt: "…雾海上起了雾霭" },
        { from: 0, to: 6, excerpt: "海上起了大雾…" },
      ],
    });
    // One shared pair of ten makes exactly 0.2.
    expect(diceSimilarity("abcdef", "abuvwx")).toBe(0.2);
    expect(locatePassage("abuvwx", "abcdef")).toEqual({ status: "not-found", candidates: [] });
  });

  test("measures similar lines as the shared rule does", () => {
    // Three letters make repeated pairs frequent, so a pair counted too often would show.
    const text = fc.string({ unit: fc.constantFrom(..."abc"), minLength: 1, maxLength: 12 });
    fc.assert(
      fc.property(text, text, (line, passage) => {
        const location = locatePassage(line, passage);
        // A passage that the line contains is found outright and proposes no similar lines, so
        // such draws are skipped.
        fc.pre(location.status === "not-found");
        expect(location).toMatchObject({ candidates: { length: diceSimilarity(line, passage) > 0.2 ? 1 : 0 } });
      }),
    );
  });

  test("shows a place with 24 units around it", () => {
    const text = Array.from({ length: 100 }, (_, at) => String.fromCharCode(0x4e00 + at)).join("");
    expect(makeExcerpt(text, 30, 40)).toBe(`…${text.slice(6, 64)}…`);
    expect(makeExcerpt(text.slice(0, 20), 0, 10)).toBe(text.slice(0, 20));
  });
});

describe("the author's selection behind a passage", () => {
  const passage = "她把信折好，放进抽屉，又把抽屉锁上。".repeat(5);
  // The chapter reference in front has no anchor and must be passed over. `from` marks which
  // selection came back.
  const selection = (text: string, chapterId: string, from: number) => ({
    references: [
      { type: "chapter" as const, id: "c", label: "c" },
      {
        type: "selection" as const,
        id: `${from}`,
        label: "",
        text,
        sourceType: "chapter" as const,
        chapterId,
        anchor: { quote: text, prefix: "", suffix: "", rangeHint: { from, to: from + text.length } },
      },
    ],
  });

  test("is found however the agent names the file", () => {
    const { references } = selection(passage, "", 1);
    const [, chosen] = references;
    const agentMessages = [
      { references: [{ ...chosen, sourceType: "file" as const, filePath: "/长夜/notes/雾.md" }] },
    ] as never;
    const currentProject = { path: "/长夜", name: "长夜", type: "novel" as const };
    const found = (filePath: string) =>
      recoverSelectionAnchorFromMessages({ agentMessages, currentProject }, passage, undefined, filePath) !== undefined;
    expect(["notes/雾.md", "/长夜/notes/雾.md", "notes/灯.md"].map(found)).toEqual([true, true, false]);
  });

  test("is the newest one from the same source", () => {
    const agentMessages = [
      selection(passage, "c1", 1),
      selection(`${passage} `, "c1", 2),
      {},
      selection(passage, "c2", 3),
    ];
    const from = (chapterId?: string, filePath?: string) =>
      recoverSelectionAnchorFromMessages({ agentMessages, currentProject: null }, passage, chapterId, filePath)
        ?.rangeHint.from;
    // `c1` gives 2: the later message wins, and its trailing space does not matter. `notes.md`
    // gives nothing because these selections carry no file path. Without a source the newest, 3,
    // is taken.
    expect([from("c1"), from("c2"), from("c3"), from(undefined, "notes.md"), from()]).toEqual([
      2,
      3,
      undefined,
      undefined,
      3,
    ]);
  });

  // The long passage has 90 units. One changed letter is forgiven there, but not among five.
  test.each([
    [undefined, passage, false],
    ["", "", false],
    ["  \n", "\n", true],
    ["信 折好", "信\n折好\u3000", true],
    [passage.slice(0, 80), passage, true],
    [passage.slice(0, 60), passage, false],
    [passage.replace("信", "书"), passage, true],
    ["她把书折好", "她把信折好", false],
  ])("%j and %j: %s", (selected, original, same) => {
    expect(isLikelySamePassage(selected, original)).toBe(same);
  });
});

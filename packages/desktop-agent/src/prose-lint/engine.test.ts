/*
 * Checks the lint engine from outside: rules are given as plain records, a text is scanned, and
 * the report is compared. Regex rules come back as issues with a place, a context and a fix,
 * density rules as counts and rates in a list of their own. Many texts are small enough to count
 * by hand, with numbers just on or beside a limit. The last test narrows a finished report to one
 * kind of reviewer.
 */
import { lintChapterReportSchema } from "@tessary/shared-contracts";
import { describe, expect, test } from "vitest";
import { engineOf } from "../../../../tests/support/lint-rules";

const regex = (...targets: string[]) => ({ detector: { type: "regex", targets } });
const scan = (text: string, ...rules: Record<string, unknown>[]) =>
  engineOf(...rules).scanText(text, { chapterId: "第01章" });
const matches = (text: string, ...rules: Record<string, unknown>[]) =>
  scan(text, ...rules).issues.map(({ match }) => match);

test("a report is complete and valid", () => {
  const rule = {
    id: "sigh",
    title: "叹一声",
    level: "medium",
    ...regex("叹了?一声"),
    action: { type: "replace", replacements: ["叹气", ""] },
  };
  const engine = engineOf(rule);
  // The five visible characters are 他叹了一声: neither the heading nor the full stop counts.
  const report = engine.scanText("# 一\n他叹了一声。\n", { chapterId: "c", sceneId: "s" });
  expect(report).toStrictEqual({
    chapterId: "c",
    issues: [
      {
        ruleId: "sigh",
        namespace: "test",
        title: "叹一声",
        level: "medium",
        review: "agent",
        fixability: "manual",
        chapterId: "c",
        sceneId: "s",
        line: 2,
        column: 2,
        endLine: 2,
        endColumn: 5,
        match: "叹了一声",
        context: { before: "他", current: "叹了一声", after: "。" },
        fix: { replacements: ["叹气", ""] },
      },
    ],
    densityIssues: [],
    summary: { total: 1, high: 0, medium: 1, low: 0, visibleChars: 5 },
    upstream: engine.upstream,
  });
  expect(lintChapterReportSchema.safeParse(report).success).toBe(true);
  // The keys are asked for, since one that held undefined would still be there.
  expect(Object.keys(engine.scanText("", { chapterId: "c", sceneId: "" }))).not.toContain("degraded");
});

describe("regex rules", () => {
  test("say what to write instead of what they found", () => {
    // $1 stands for what the group caught, here 攥, so both replacements come out ready to use.
    const rule = { ...regex("紧紧地?([攥抓])"), action: { type: "replace", replacements: ["$1得很紧", "$1死"] } };
    expect(scan("她紧紧地攥着衣角。", rule).issues[0]?.fix).toEqual({ replacements: ["攥得很紧", "攥死"] });
  });

  test("find what two targets share twice, and nothing that is empty", () => {
    // Matches are grouped by target: 甲 twice for the first, then 甲乙 and 甲 for the second. The
    // third matches only emptiness and adds nothing.
    expect(matches("甲乙甲", regex("甲", "甲乙?", "x*"))).toEqual(["甲", "甲", "甲乙", "甲"]);
    expect(matches("甲\n甲", regex("^甲"))).toEqual(["甲"]);
    expect(matches("甲\n甲", { detector: { type: "regex", targets: ["^甲"], flags: "mgm" } })).toEqual(["甲", "甲"]);
    // An empty match between the halves of a character must not hold the scan up.
    expect(matches("𠮷甲", { detector: { type: "regex", targets: ["x*|甲"], flags: "u" } })).toEqual([]);
  });

  test("begin no finding in code or an address, but may run into one", () => {
    expect(matches("`甲` 甲`乙` 甲", regex("甲(?:`乙`)?"))).toEqual(["甲`乙`", "甲"]);
  });

  test("look at their layer alone", () => {
    const text = "他笑了。「他笑了」「哭」他走了";
    expect(matches(text, { ...regex("他.了"), scope: { layer: "narrative" } })).toEqual(["他笑了", "他走了"]);
    expect(matches(text, { ...regex("他.了|」「"), scope: { layer: "quoted" } })).toEqual(["他笑了", "」「"]);
    // From the first mark to the last there is narration in between, so the match leaves the layer
    // and is not cut down to fit.
    expect(matches("「甲」乙「丙」", { ...regex("「.+」"), scope: { layer: "quoted" } })).toEqual([]);
    expect(matches(text, { ...regex("。"), scope: { layer: "narrative" } })).toEqual(["。"]);
  });

  test("with a position look at the opening or ending, counted in characters of their layer", () => {
    // The layer holds 甲一甲二甲三𠮷甲, eight characters without the heading and the speech. An opening of
    // 3 ends inside 甲二, which still counts because it begins there. An ending of 3 starts behind
    // the 甲 of 甲三 and misses it; one of 4 takes it in, with 𠮷 as one character.
    const text = "# 甲\n「乙乙乙」甲一甲二\n甲三𠮷甲";
    const at = (kind: string, chars: number) =>
      matches(text, { ...regex("甲.?"), scope: { layer: "narrative", position: { kind, chars } } });
    expect(at("opening", 2)).toEqual(["甲一"]);
    expect(at("opening", 3)).toEqual(["甲一", "甲二"]);
    expect(at("opening", 600)).toEqual(["甲一", "甲二", "甲三", "甲"]);
    expect(at("ending", 3)).toEqual(["甲"]);
    expect(at("ending", 4)).toEqual(["甲三", "甲"]);
    expect(matches(text, regex("甲.?"))[0]).toBe("甲");
  });

  test("fail the whole scan when a pattern is broken, naming the rule", () => {
    expect(() => scan("甲", regex("甲"), { id: "broken", ...regex("(") })).toThrow(/^规则 broken 的正则无效: Invalid/);
  });

  test.each([
    ["甲\n乙\nab", "ab", [3, 1, 3, 2], ["", "ab", ""]],
    ["𠮷ab", "ab", [1, 2, 1, 3], ["𠮷", "ab", ""]],
    ["甲ab\r\n乙", "ab", [1, 2, 1, 3], ["甲", "ab", ""]],
    ["甲ab\r\n乙", "ab\\r", [1, 2, 1, 4], ["甲", "ab", ""]],
    ["甲ab\r\n乙丙\n丁", "b\\r\\n乙", [1, 3, 2, 1], ["甲a", "b\\r\\n乙", "丙"]],
    ["甲\n乙丙\n丁", "甲\\n", [1, 1, 1, 2], ["", "甲\\n", "乙丙"]],
    [`${"一".repeat(30)}甲${"二".repeat(24)}`, "甲", [1, 31, 1, 31], [`…${"一".repeat(24)}`, "甲", "二".repeat(24)]],
    [`甲${"𠮷".repeat(25)}`, "甲", [1, 1, 1, 1], ["", "甲", `${"𠮷".repeat(24)}…`]],
  ])("in %j the place of %s is %j", (text, pattern, place, context) => {
    // Columns begin at 1, the end column is that of the last character, and 𠮷 takes up one column.
    // A matched line break belongs to the line it ends.
    const [issue] = scan(text, regex(pattern)).issues;
    expect([issue?.line, issue?.column, issue?.endLine, issue?.endColumn]).toEqual(place);
    // The context keeps 24 characters on either side, stays within the line, and marks a cut with
    // an ellipsis.
    expect([issue?.context.before, issue?.context.current, issue?.context.after]).toEqual(context);
  });
});

describe("density rules", () => {
  const density = (fields: Record<string, unknown>, patterns: unknown[] = [{ target: "仿佛" }]) => ({
    id: "dense",
    detector: { type: "density", minHits: 1, patterns, ...fields },
    scope: { layer: "narrative" },
  });
  const found = (text: string, ...rule: Parameters<typeof density>) => scan(text, density(...rule)).densityIssues;

  test("compare the exact rate and report a rounded one with the first place", () => {
    // 694 characters and three times two make 700, and 3 hits in 700 are 4.28571 per thousand:
    // enough for 4.2857, not for 4.286. The heading and the speech count neither as hits nor as
    // length.
    const text = `# 仿佛\n「仿佛仿佛」\n${"甲".repeat(694)}仿佛，仿佛，仿佛。`;
    expect(found(text, { minHits: 3, perKilo: 4.2857 })).toEqual([
      { ruleId: "dense", chapterId: "第01章", line: 3, column: 695, hits: 3, perKilo: 4.29, samples: ["仿佛"] },
    ]);
    expect(found(text, { minHits: 3, perKilo: 4.286 })).toEqual([]);
    expect(found(text, { minHits: 4 })).toEqual([]);
    expect(found(text, { minChars: 701 })).toEqual([]);
  });

  test("ask for core patterns and for several buckets", () => {
    const text = "甲乙甲乙";
    // 乙 has no bucket named and still makes a second one, while its hits do not count as core.
    const patterns = [{ target: "甲", core: true, bucket: "a" }, { target: "乙" }];
    expect(found(text, { coreMinHits: 2, minBuckets: 2 }, patterns)).toHaveLength(1);
    expect(found(text, { coreMinHits: 3 }, patterns)).toEqual([]);
    expect(found(text, { minBuckets: 3 }, patterns)).toEqual([]);
  });

  test("may judge each paragraph by itself, in the order in which the patterns found them", () => {
    // The third paragraph has 3 hits in 4 characters, the first 2 in 4, and the second only one
    // hit. The third is reported first because 乙 is the first pattern.
    const text = "甲甲丙丙\n甲\n乙乙甲丙";
    const patterns = [{ target: "乙" }, { target: "甲" }];
    expect(
      found(text, { granularity: "paragraph", minHits: 2, perKilo: 500 }, patterns).map((issue) => [
        issue.line,
        issue.hits,
        issue.perKilo,
        issue.samples,
      ]),
    ).toEqual([
      [3, 3, 750, ["乙", "甲"]],
      [1, 2, 500, ["甲"]],
    ]);
  });

  test("quote at most eight different hits", () => {
    // The ten hits are nine different ones, so a9 is left out.
    const [issue] = found("a1a1a2a3a4a5a6a7a8a9", {}, [{ target: "a\\d" }]);
    expect(issue).toMatchObject({ hits: 10, samples: ["a1", "a2", "a3", "a4", "a5", "a6", "a7", "a8"] });
  });

  test("fail the whole scan when a pattern is broken", () => {
    expect(() => found("甲", {}, [{ target: "[" }])).toThrow(/^规则 dense 的密度 pattern 无效: Invalid/);
  });
});

test("the reviewers see their own findings alone, counted anew", () => {
  const engine = engineOf(
    { ...regex("甲"), level: "high" },
    { ...regex("乙"), review: "human" },
    { detector: { type: "density", patterns: [{ target: "甲" }], minHits: 1 }, review: "human" },
    { detector: { type: "density", patterns: [{ target: "乙" }], minHits: 1 } },
  );
  const report = engine.scanText("甲乙甲", { chapterId: "c" });
  expect(engine.filterByReview(report, "all")).toBe(report);
  const forAgents = engine.filterByReview(report, "agent");
  expect(forAgents.issues.map(({ match }) => match)).toEqual(["甲", "甲"]);
  // The ids count from zero, so this is the last of the four rules.
  expect(forAgents.densityIssues.map(({ ruleId }) => ruleId)).toEqual(["rule-3"]);
  // Density findings stay out of the total, and the visible characters are still those of the
  // whole text.
  expect(forAgents.summary).toEqual({ total: 2, high: 2, medium: 0, low: 0, visibleChars: 3 });
});

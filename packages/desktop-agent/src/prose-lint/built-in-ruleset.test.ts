/*
 * Holds the shipped lint rules to their promises, using the real loader and engine. Two rule sets
 * are loaded once: the one active under the default configuration, and one with the built-in
 * ruleset switched on by an override. The first shows what a user meets by default, the second
 * lets rules be tested that are otherwise off. Sample passages, kept by rule id, then drive the
 * checks for missed habits and false alarms.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { sampleNovel } from "../../../../tests/support/sample-project";
import sentences from "./built-in-ruleset.sentences.json";
import { createEngine, type LintEngine } from "./engine";
import { defaultLintConfig } from "./rules/lint-configuration";
import { type LoadedRuleSet, loadRules } from "./rules/load-rulesets";

/** By rule: what it must find, one or several, then what it must leave alone. */
const passages: Record<string, (string | string[])[]> = {
  ...sentences,
  "korvane.long-paragraph": [`${"贺四沿着河往下走，".repeat(26)}天就黑了。`, "贺四沿着河往下走，天就黑了。"],
  "korvane.overcompressed-prose": ["贺四推门，屋中无人，灯火全灭。\n".repeat(110), "贺四推开门，屋里没有人。"],
  "korvane.low-connective-density": ["贺四推门，屋中无人，灯火全灭。\n".repeat(110), "贺四推开门，屋里没有人。"],
};

let shipped: LoadedRuleSet;
let everyRule: LoadedRuleSet;
beforeAll(async () => {
  shipped = await loadRules(defaultLintConfig());
  // Overrides are keyed by ruleset name; everything else stays at the default, so the two sets
  // differ only through this switch.
  everyRule = await loadRules({ ...defaultLintConfig(), rulesetOverrides: new Map([["builtin/default", "on"]]) });
});

/**
 * Findings come in two lists, and a rule may report in either, so both are joined. An id appears
 * once for each finding, not once for each rule.
 */
function rulesThatFind(engine: LintEngine, text: string): string[] {
  const { issues, densityIssues } = engine.scanText(text, { chapterId: "第01章" });
  return [...issues, ...densityIssues].map(({ ruleId }) => ruleId);
}

describe("what is shipped", () => {
  test("loads without a complaint, each rule under an id of its own", () => {
    expect(shipped.diagnostics).toEqual([]);
    // The summary of the default load has to count the inactive rules too: its total equals the
    // size of the fuller set.
    expect(shipped.summary).toMatchObject({ totalRules: everyRule.rules.length, activeRules: shipped.rules.length });
    expect(new Set(everyRule.rules.map(({ id }) => id)).size).toBe(everyRule.rules.length);
  });

  test("every rule says what is wrong with its habit, and goes only as far as it can be sure", () => {
    const active = new Set(shipped.rules.map(({ id }) => id));
    // Each law is a predicate over one rule, and its key becomes part of the failure message. The
    // third is an equivalence: an automatic rule must need no review, and a rule without review
    // must be automatic. The fourth binds only rules of level high.
    const laws: Record<string, (rule: (typeof shipped.rules)[number]) => boolean> = {
      "has a title and a note": ({ title, note }) => Boolean(title.trim() && note?.trim()),
      "replaces words only where a pattern has found them": ({ detector, action }) =>
        action.type === "suggest" || detector?.type === "regex",
      "changes the text by itself only where nobody need look": ({ fixability, review }) =>
        (fixability === "auto") === (review === "none"),
      "is on, and looked at by an agent, where it is serious": ({ id, level, review }) =>
        level !== "high" || (active.has(id) && review === "agent"),
    };
    // Collects every breach as "id: law" before asserting, so one run shows them all.
    const broken = Object.entries(laws).flatMap(([law, holds]) =>
      everyRule.rules.filter((rule) => !holds(rule)).map(({ id }) => `${id}: ${law}`),
    );
    expect(broken).toEqual([]);
  });

  // Three ellipsis or dash characters shrink to two and the zero-width space goes, but the doubled
  // question mark stays, since it may be intended. The patch list is matched by length as well, so
  // a fourth patch would fail.
  test("changes prose by itself only where nothing can be meant", () => {
    const text = "他\u200B说：“等等………”\n她停住了———“真的？？”\n他叹了一声。\n";
    expect(createEngine(shipped).projectAutoFixes({ text, chapterId: "c", filePath: "chapters/c.md" })).toMatchObject({
      fixedText: "他说：“等等……”\n她停住了——“真的？？”\n他叹了一声。\n",
      patches: [
        { ruleId: "mechanical-zero-width" },
        { ruleId: "cn.punctuation.dedup.ellipsis-dash-tail" },
        { ruleId: "cn.punctuation.dedup.ellipsis-dash-tail" },
      ],
    });
  });
});

describe("what the rules find", () => {
  test("every rule has its passages", () => {
    // Semantic rules are left out because they have no passages here. The comparison works both
    // ways: a new rule without a passage fails, and so does a passage whose rule is gone.
    const scanned = everyRule.rules.filter((rule) => rule.detector?.type !== "semantic").map(({ id }) => id);
    expect(Object.keys(passages).sort()).toEqual(scanned.sort());
  });

  test("each finds its habit and leaves the sound sentence beside it alone", () => {
    const engine = createEngine(everyRule);
    const found = (id: string, text: string) => rulesThatFind(engine, text).includes(id);
    // The first entry may be one text or several, and each of them has to be found by itself. All
    // later entries are sound text.
    const missed = Object.entries(passages).flatMap(([id, [habits = []]]) =>
      [habits].flat().filter((habit) => !found(id, habit)),
    );
    const alarms = Object.entries(passages).flatMap(([id, [, ...sound]]) =>
      sound.flat().filter((text) => found(id, text)),
    );
    expect({ missed, alarms }).toEqual({ missed: [], alarms: [] });
  });

  // Stricter than the test above: there a sound sentence is checked against its own rule, here
  // against all active ones.
  test("no rule that is on by default objects to any of the sound sentences", () => {
    const engine = createEngine(shipped);
    const alarms = Object.values(passages)
      .flatMap(([, ...sound]) => sound.flat())
      .flatMap((text) => rulesThatFind(engine, text).map((id) => `${id}: ${text}`));
    expect(alarms).toEqual([]);
  });

  test("a plainly told novel is left nearly alone", () => {
    const engine = createEngine(shipped);
    const text = sampleNovel({ seed: 5, chapters: 60 });
    const { issues, densityIssues, summary } = engine.scanText(text, { chapterId: "c" });
    // Guards the rate below, which would mean little on a short text. At 60000 visible characters,
    // fewer than 30 findings are allowed.
    expect(summary.visibleChars).toBeGreaterThan(50_000);
    expect(((issues.length + densityIssues.length) / summary.visibleChars) * 1000).toBeLessThan(0.5);
  });

  // A pattern that backtracks over a long run could take quadratic time or worse. The zero-width
  // space on the next line proves that the scan got past the run and still reports.
  test("a long row of one mark does not hold up the scan", () => {
    const engine = createEngine(everyRule);
    for (const mark of "—…[") {
      expect(rulesThatFind(engine, `${mark.repeat(100_000)}\n他\u200B说`)).toContain("mechanical-zero-width");
    }
  });

  test("an opening phrase counts only in the opening", () => {
    const engine = createEngine(shipped);
    const cliche = "众所周知，他不喝酒。";
    expect(rulesThatFind(engine, cliche)).toEqual(["dated-opening"]);
    // The filler is 60 lines of 12 characters, newline included, which puts the phrase 720
    // characters in. The empty result also shows that the repeated line itself sets off nothing.
    expect(rulesThatFind(engine, `${"贺四把船撑到对岸去了。\n".repeat(60)}${cliche}`)).toEqual([]);
  });
});

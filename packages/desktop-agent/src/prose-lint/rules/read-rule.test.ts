/*
 * Feeds partial rules through `read` and checks what comes out of `validateRuleRecord`: a record,
 * a warning or a thrown message. The fields given here go on top of those that `lintRule`
 * supplies, so a case states just what it is about. First come the parts that a good record keeps,
 * then a rule with a handler, then a detector type that is not known yet. The table at the end
 * pairs a faulty field with the message it has to cause.
 */
import { expect, test } from "vitest";
import { lintRule } from "../../../../../tests/support/lint-rules";
import { validateRuleRecord } from "./read-rule";
import type { RuleDiagnostic } from "./rule-record";

/**
 * The 了 is optional, so this finds both 叹一声 and 叹了一声.
 */
const regex = { type: "regex", targets: ["叹了?一声"] };
/**
 * Complete as it stands; rows of the table below spread it and spoil one field.
 */
const density = { type: "density", patterns: [{ target: "仿佛" }], minHits: 3 };
const handler = { type: "builtin", name: "long-paragraph" };

/**
 * Every call gets its own diagnostics array, so no case sees the warnings of another. The path has
 * the form that the loader builds: ruleset "p", file "rules/a.json", third element.
 */
function read(fields: Record<string, unknown>) {
  const diagnostics: RuleDiagnostic[] = [];
  return { record: validateRuleRecord(lintRule(fields), "p.rules/a.json[2]", diagnostics, "p"), diagnostics };
}

test("a record keeps what it states and drops what nobody reads", () => {
  const { record, diagnostics } = read({
    id: " a ",
    tags: ["x"],
    detector: { ...regex, targets: [" a ", "  "], speed: 1 },
    action: { type: "replace", replacements: [""], message: "x" },
    examples: [{ text: "叹一声", hit: true, fix: "叹气", colour: 1 }],
    scope: { layer: "quoted" },
  });
  // Strict equality tells a missing key from one set to undefined, so this also holds the readers
  // to leaving absent fields out. Blanks stay in the id but are trimmed from the targets, where
  // the blank second one disappears.
  expect(record).toStrictEqual({
    id: " a ",
    namespace: "test",
    title: " a ",
    level: "low",
    detector: { type: "regex", targets: ["a"] },
    action: { type: "replace", replacements: [""] },
    examples: [{ text: "叹一声", hit: true, fix: "叹气" }],
    scope: { layer: "quoted" },
  });
  // Unknown fields such as `tags`, `speed` and `colour` go without a warning.
  expect(diagnostics).toEqual([]);
});

test("a rule with a handler is one whatever else it has, and its detector stays unread", () => {
  // "broken" is no object and would be refused if `readDetector` ever saw it.
  expect(read({ handler, detector: "broken" }).record).toStrictEqual({ ...lintRule({}), handler });
});

test("a detector of a later version leaves its rule out with a warning, however broken the rest is", () => {
  // The missing id and the level "?" would each throw, so the warning proves that the detector
  // type is looked at before any other field.
  const fields = { id: undefined, level: "?", detector: { type: "embedding" } };
  const { record, diagnostics } = read(fields);
  expect(record).toBeUndefined();
  expect(diagnostics).toStrictEqual([
    {
      level: "warning",
      code: "unknown-detector-type",
      message:
        'p.rules/a.json[2] 的 detector.type "embedding" 不被当前版本支持，规则已跳过（可能来自更新版本的规则包）。',
      ruleset: "p",
    },
  ]);
  // With a string for an id the warning names the rule; above, strict equality demands that the
  // key be absent.
  expect(read({ ...fields, id: "later" }).diagnostics[0]?.ruleId).toBe("later");
});

// Reading stops at the first fault, so a row must not contain an earlier one. `detector: {}`
// belongs here and not with the skipped rules: a missing type is a mistake, while an unknown
// string is a newer kind.
test.each([
  [{ title: "  " }, ".title 必须是非空字符串。"],
  [{ ruleset: 1 }, ".ruleset 必须是字符串。"],
  [{ level: "severe" }, ".level 必须是 high、medium 或 low。"],
  [{ review: null }, ".review 必须是 agent、human 或 none。"],
  [{ fixability: "yes" }, ".fixability 必须是 auto、candidate 或 manual。"],
  [{ enabled: 1 }, ".enabled 必须是布尔值。"],
  [{ detector: undefined }, ".detector 必须是 detector 对象。"],
  [{ detector: {} }, ".detector.type 必须是 regex、semantic 或 density。"],
  [{ detector: { type: "regex", targets: "a" } }, ".detector.targets 必须是字符串数组。"],
  [{ detector: { type: "regex", targets: ["a", 1] } }, ".detector.targets 必须是字符串数组。"],
  [{ detector: { type: "regex", targets: ["  "] } }, ".detector.targets 至少需要一个非空字符串。"],
  [{ detector: { type: "semantic" } }, ".detector.prompt 必须是非空字符串。"],
  [{ detector: { ...density, patterns: [] } }, ".detector.patterns 必须是非空数组。"],
  [{ detector: { ...density, patterns: [{ target: "a" }, 1] } }, ".detector.patterns[1] 必须是对象。"],
  [{ detector: { ...density, minHits: undefined } }, ".detector.minHits 必须是 ≥1 的整数。"],
  [{ detector: { ...density, minHits: 2.5 } }, ".detector.minHits 必须是 ≥1 的整数。"],
  [{ detector: { ...density, perKilo: 0 } }, ".detector.perKilo 必须是正数。"],
  [{ detector: { ...density, granularity: "line" } }, ".detector.granularity 必须是 doc 或 paragraph。"],
  [{ detector: regex, action: "fix" }, ".action 必须是 action 对象。"],
  [{ detector: regex, action: { type: "fix" } }, ".action.type 必须是 replace 或 suggest。"],
  [
    { detector: regex, action: { type: "replace", replacements: [] } },
    ".action.replacements 至少需要一个字符串；删除规则使用空字符串。",
  ],
  [{ handler: 1 }, ".handler 必须是 handler 对象。"],
  [
    { handler: { type: "module", name: "x" } },
    ".handler.type 只支持 builtin（v3 起废弃 module 形态，handler 只随包编译分发）。",
  ],
  [{ handler, action: { type: "replace", replacements: [""] } }, ".action.type handler 规则只支持 suggest。"],
  [{ examples: {} }, ".examples 必须是数组。"],
  [
    { examples: [{ text: "a", hit: true }, { text: "b" }] },
    ".examples[1].hit 必须是 true 或 false（显式声明这是命中例还是对照例）。",
  ],
  [{ examples: [{ hit: false, fix: "b" }] }, ".examples[0] 是对照例（hit=false），不能带 fix。"],
  [{ source: { license: "x" } }, ".source.license 不是允许的 source 字段。"],
  [{ scope: [] }, ".scope 必须是 scope 对象。"],
  [{ scope: { layer: "speech" } }, ".scope.layer 必须是 narrative、quoted 或 all。"],
  [{ scope: { position: { kind: "middle" } } }, ".scope.position.kind 必须是 opening 或 ending。"],
  [{ scope: { position: { kind: "ending", chars: 0 } } }, ".scope.position.chars 必须是正整数。"],
])("%j is refused by the name of its field", (fields, fault) => {
  // Given an Error, `toThrow` compares the whole message, not a part of it, so path and wording
  // must both match.
  expect(() => read(fields)).toThrow(new Error(`p.rules/a.json[2]${fault}`));
});

/*
 * Runs loadRules against small rulesets written to a temporary folder, and checks order,
 * overriding, settled policies, configuration and the errors that end loading. Each test starts
 * with an empty root; writeRuleset fills it with a manifest and one rule file, and load reads
 * ruleset "p" unless told otherwise. Many expectations compare diagnostics word for word, so
 * changing a message in the loader means changing it here.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { lintRule } from "../../../../../tests/support/lint-rules";
import { defaultLintConfig, type LintConfig } from "./lint-configuration";
import { loadRules } from "./load-rulesets";
import { DEFAULT_RULESETS_ROOT, setRulesetsRoot } from "./ruleset-files";

/**
 * Empty until the first test has made its folder, which is why the removal below is conditional.
 */
let root = "";
const regex = { type: "regex", targets: ["a"] };
/**
 * Replacing with empty text is still a replacement, so a regex rule with this action can be fixed
 * mechanically.
 */
const deletion = { type: "replace", replacements: [""] };

beforeEach(() => {
  if (root) rmSync(root, { recursive: true });
  root = mkdtempSync(join(tmpdir(), "rulesets-"));
  setRulesetsRoot(root);
});

// The root is shared module state, so it is put back once the last temporary folder is gone.
afterAll(() => {
  rmSync(root, { recursive: true });
  setRulesetsRoot(DEFAULT_RULESETS_ROOT);
});

/**
 * A string is written as it stands, which lets a test produce broken JSON; anything else is
 * serialized.
 */
function write(path: string, content: unknown) {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
}

/**
 * The manifest argument is spread last and can override even the id, while the folder keeps the id
 * passed first. That is how a mismatch between path and manifest is made.
 */
function writeRuleset(id: string, rules: Record<string, unknown>[], manifest = {}) {
  write(`${id}/ruleset.json`, { id, title: "规则", version: "1", credits: "x", ...manifest });
  write(
    `${id}/rules/all.json`,
    rules.map((rule) => lintRule({ detector: regex, ...rule })),
  );
}

const load = (config: Partial<LintConfig>) => loadRules({ ...defaultLintConfig(), rulesets: ["p"], ...config });

test("a later ruleset replaces a rule in its place, and what it names alike goes by one namespace", async () => {
  // The spaces around x are deliberate: the expected namespace is "x", so the alias target has to
  // be trimmed on loading.
  writeRuleset("p", [{ id: "a" }, { id: "b" }], { namespaceAliases: { 机械: " x " } });
  writeRuleset("group/q", [
    { id: "a", namespace: "机械" },
    { id: "c", enabled: false },
  ]);
  // Rule a now comes from group/q yet stays ahead of b, because replacing a map entry keeps its
  // position. Rule c is off by default, so it counts in the total of 3 but is missing from the
  // active rules.
  const { rules, diagnostics, summary } = await load({ rulesets: ["p", "group/q"] });
  expect(rules.map(({ id, ruleset, namespace }) => [id, ruleset, namespace])).toEqual([
    ["a", "group/q", "x"],
    ["b", "p", "test"],
  ]);
  // The alias notice comes first because a rule is normalized before it is compared with the one
  // it replaces.
  expect(diagnostics.map(({ code, message }) => [code, message])).toEqual([
    ["namespace-alias", "namespace 机械 已归一化为 x。"],
    ["rule-override", "规则 a 被规则包 group/q 覆盖；旧来源为 p。"],
  ]);
  expect(summary).toEqual({
    rulesets: ["p", "group/q"],
    totalRules: 3,
    activeRules: 2,
    disabledRules: 1,
    namespaces: [
      { namespace: "test", totalRules: 2, activeRules: 1 },
      { namespace: "x", totalRules: 1, activeRules: 1 },
    ],
  });
});

test("rule files are read folder by folder in the order of their paths, and other files are ignored", async () => {
  writeRuleset("p", [{ id: "second" }]);
  // This path sorts before rules/all.json, so its rule is expected first although the file is
  // written second.
  write("p/rules/a/z.json", [lintRule({ id: "first", detector: regex })]);
  // The content is not JSON, so loading would fail if this file were read as rules.
  write("p/rules/b.JSON", "no rules");
  write("p/rules/readme.md", "no rules");
  expect((await load({})).rules.map(({ id }) => id)).toEqual(["first", "second"]);
});

// Each row gives a label, the fields of one rule, the expected review and fixability, and the
// codes of the expected diagnostics in order.
test.each<[string, Record<string, unknown>, [string, string], string[]]>([
  ["what it states goes first", { namespace: "explanation.chain", review: "human" }, ["human", "manual"], []],
  ["its namespace decides, by any name", { namespace: "形副词系" }, ["human", "manual"], ["namespace-alias"]],
  ["a rule has its own word", { id: "cn.modifier.measure.subject-measure-word" }, ["agent", "manual"], []],
  ["mechanical fixes need no reviewer", { namespace: "punctuation.dedup", action: deletion }, ["none", "auto"], []],
  ["advice cannot be applied", { namespace: "punctuation.dedup" }, ["none", "manual"], []],
  [
    "nor can a fix that sees a part of the text only",
    { namespace: "mechanical.zero-width", action: deletion, scope: { layer: "narrative" } },
    ["none", "manual"],
    ["scoped-rule-not-auto-fixable"],
  ],
  [
    "nor one of a density rule",
    { fixability: "candidate", detector: { type: "density", patterns: [{ target: "a" }], minHits: 1 } },
    ["agent", "manual"],
    ["density-rule-not-fixable"],
  ],
  [
    "nor one of a detector in code",
    { fixability: "auto", handler: { type: "builtin", name: "long-paragraph" } },
    ["agent", "manual"],
    ["handler-rule-not-fixable"],
  ],
])("who reviews and who fixes: %s", async (_, rule, expected, codes) => {
  writeRuleset("p", [rule]);
  const { rules, diagnostics } = await load({});
  expect(rules.map(({ review, fixability }) => [review, fixability])).toEqual([expected]);
  expect(diagnostics.map(({ code }) => code)).toEqual(codes);
});

test("a rule whose detector this version does not have is left out", async () => {
  // The rule is dropped before it reaches the catalogue, so it is missing from totalRules and not
  // merely counted as disabled.
  writeRuleset("p", [{ id: "new", handler: { type: "builtin", name: "sentence-length" } }]);
  const { summary, diagnostics } = await load({});
  expect(summary.totalRules).toBe(0);
  expect(diagnostics[0]?.message).toBe(
    '规则 new 引用的 handler "sentence-length" 未在当前版本注册，规则已跳过（可能来自更新版本的规则包）。',
  );
});

test("the configuration turns rules on and off: the ruleset first, then the namespace, then the rule", async () => {
  writeRuleset("p", [
    { id: "off", enabled: false },
    { id: "in-modifier", namespace: "modifier" },
    { id: "named", namespace: "modifier", enabled: false },
  ]);
  // Showing the level beside the id reveals overrides of values as well as which rules are on.
  const ids = async (config: Partial<LintConfig>) =>
    (await load(config)).rules.map(({ id, level }) => `${id} ${level}`);
  expect(await ids({})).toEqual(["in-modifier low"]);
  // Both keys mean the namespace modifier, and the first one written wins. So in-modifier is
  // turned off and the second entry has no effect.
  const namespaces = new Map([
    ["形副词系", { enabled: false, level: "high" as const }],
    ["modifier", { enabled: true }],
  ]);
  const rules = new Map([["named", { enabled: true }]]);
  // The ruleset override turns on "off", which has no namespace override. The rule override turns
  // "named" back on, and it keeps the level high that its namespace gave it.
  expect(await ids({ rulesetOverrides: new Map([["p", "on"]]), namespaces, rules })).toEqual(["off low", "named high"]);

  // Of the three rules only "named" is turned on by name, which gives 2 skipped and 1 enabled. The
  // skipped ones never enter the catalogue, so totalRules is 1.
  const off = await load({ rulesetOverrides: new Map([["p", "off"]]), rules });
  expect(off.summary).toMatchObject({ rulesets: ["p"], totalRules: 1, activeRules: 1 });
  expect(off.diagnostics.map(({ message }) => message)).toEqual([
    "规则包 p 已被配置关闭，跳过 2 条规则，显式启用 1 条规则。",
  ]);
  // With no rule named, nothing is merged and the ruleset itself is missing from the list.
  expect((await load({ rulesetOverrides: new Map([["p", "off"]]) })).summary).toMatchObject({
    rulesets: [],
    totalRules: 0,
  });
});

// Each row prepares one fault and gives the error it must raise. Patterns are used where the
// parser's own wording follows the fixed part of the message.
test.each<[string, () => void, string | RegExp]>([
  ["a manifest that is no JSON", () => write("p/ruleset.json", "{"), /^规则包 p 的 ruleset.json 不是合法 JSON：/],
  ["a manifest that is a list", () => write("p/ruleset.json", []), "规则包 p 的 ruleset.json 必须是对象。"],
  ["a blank title", () => writeRuleset("p", [], { title: " " }), "规则包 p.title 必须是非空字符串。"],
  [
    "a list of rule files",
    () => writeRuleset("p", [], { rulesRoot: null }),
    "规则包 p.ruleset.json 不再支持 rulesRoot；规则文件固定从 rules/ 递归加载。",
  ],
  [
    "an empty alias",
    () => writeRuleset("p", [], { namespaceAliases: { 语气: "" } }),
    "规则包 p.namespaceAliases.语气 必须是非空字符串。",
  ],
  ["another id", () => writeRuleset("p", [], { id: "q" }), "规则包路径 p 与 manifest id q 不一致。"],
  [
    "rules in one file",
    () => {
      // The ruleset is otherwise complete, so the extra file at its root is what ends the loading.
      writeRuleset("p", []);
      write("p/rules.json", []);
    },
    "规则包 p 不再支持根目录 rules.json；请把规则放入 rules/。",
  ],
  [
    "no rules",
    () => write("p/ruleset.json", { id: "p", title: "p", version: "1" }),
    "规则包 p 必须包含 rules/ 规则目录。",
  ],
  [
    "a byte order mark",
    () => {
      // The valid rules/all.json stays in place; one unreadable file beside it is enough to fail
      // the whole ruleset.
      writeRuleset("p", []);
      write("p/rules/b.json", "\uFEFF[]");
    },
    /^规则包 p 的 rules\/b.json 不是合法 JSON：/,
  ],
  [
    "a broken rule",
    () => writeRuleset("p", [{}, { level: 1 }]),
    "p.rules/all.json[1].level 必须是 high、medium 或 low。",
  ],
])("loading ends at %s", async (_, prepare, message) => {
  prepare();
  // A string given to toThrow would match any message containing it; wrapping it in an Error
  // demands the whole message.
  await expect(load({})).rejects.toThrow(typeof message === "string" ? new Error(message) : message);
});

test("a ruleset lies below the folder of all rulesets, or loading ends", async () => {
  // The id is refused for its form, before the question of whether such a folder exists.
  await expect(load({ rulesets: ["../p"] })).rejects.toThrow("规则包 ID 不允许跳出 rulesets 目录: ../p");
  await expect(load({ rulesets: ["p"] })).rejects.toThrow("规则包不存在: p");
});

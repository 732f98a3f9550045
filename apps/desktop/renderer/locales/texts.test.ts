/*
 * Holds the texts of the window against each other and against the code that uses them. Both
 * languages are flattened once into maps from dotted key to text or list, which the tests share
 * and only read. The first test makes the two maps equal in keys and placeholders, so later ones
 * can look into just one of them. Two tests read source code as raw text, so they depend on how
 * keys and sentences are spelled there, not on running it.
 */
import {
  assetCardStatusSchema,
  assetCardTierSchema,
  assetCardTypeSchema,
  CHAIN_NODE_ORDER,
  CRAFT_CARD_CATEGORY_VALUES,
  CRAFT_CARD_STATUSES,
  CRAFT_DISTILL_PHASES,
  CRAFT_TEACHING_RANKS,
  DECON_CANON_DOMAINS,
  DECON_DIMENSION_IDS,
  DECON_ENTITY_TYPES,
  DECON_JOB_STATUSES,
  DECON_REPORT_KINDS,
  DECON_REVIEW_CHECKPOINTS,
  DECON_TIERS,
  lineDisplacementSchema,
  lineTopologyRoleSchema,
  MATERIAL_FORMATS,
  MATERIAL_ONLINE_CATEGORIES,
  materialTierSchema,
  patchFieldSchema,
  researchProxyModeSchema,
  wikiSearchKindSchema,
  worldIssueCodeSchema,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { CATALOGUE_ORDER } from "../../../../packages/desktop-agent/src/contracts/tool-ids";
import { TOOL_ICONS } from "../agent-panel/labels/tool-table";
import { getMessages, type Messages } from "./message-modules";
import { asWritten, wordsOf } from "./told-text";

const english = textsOf(getMessages("en-US"));
const chinese = textsOf(getMessages("zh-CN"));

/** Each text or list by its dotted key. */
function textsOf(messages: Messages | undefined, path: string[] = []): Map<string, string | readonly string[]> {
  // A list is a leaf like a string, so its texts share one key. Undefined messages also end here
  // and give a single entry under the path reached so far.
  if (typeof messages !== "object" || Array.isArray(messages)) return new Map([[path.join("."), messages as string]]);
  return new Map(Object.entries(messages).flatMap(([name, inner]) => [...textsOf(inner, [...path, name])]));
}

test("both languages have the same texts with the same placeholders, and none is empty", () => {
  // Placeholders are sorted because the languages may order them differently: "{max} of {count}"
  // gives "{count}" and "{max}". Plural forms such as "{n|scene|scenes}" do not match the pattern,
  // so one language may have them alone. Of a list only its being a list is compared.
  const shapeOf = (text: string | readonly string[]) =>
    Array.isArray(text) ? "list" : text === "" ? "empty" : [...String(text).matchAll(/\{\w+\}/g)].map(String).sort();
  const shapes = (texts: typeof english) => Object.fromEntries([...texts].map(([key, text]) => [key, shapeOf(text)]));
  expect(shapes(chinese)).toEqual(shapes(english));
  // English is enough here, since the line before has already found the Chinese shapes equal.
  expect(Object.values(shapes(english))).not.toContain("empty");
});

test("every key in the pages has a text", () => {
  // Tests are left out because they ask on purpose for keys without a text.
  const sources = import.meta.glob<string>(["../**/*.{ts,tsx}", "!../**/*.test.{ts,tsx}"], {
    query: "?raw",
    import: "default",
    eager: true,
  });
  const groups = Object.keys(getMessages("en-US") ?? {}).join("|");
  // A key starts behind a quote with one of the top groups and ends at the same kind of quote or
  // at an inserted value. From `decon.pass.${pass}` it takes "decon.pass." with "${" as its end.
  const keyInCode = new RegExp(`(["'\`])((?:${groups})\\.[\\w.-]*)(\\1|\\$\\{)`, "g");
  /** Look like keys and name something else: a task of the rewriting service. */
  const otherNames = ["outline.rewrite"];
  // A whole key must exist exactly. One that goes on with a value, or stops at a dot, can only be
  // checked as the beginning of some known key.
  const isKnown = (key: string, isWhole: boolean) =>
    isWhole && !key.endsWith(".")
      ? english.has(key) || otherNames.includes(key)
      : [...english.keys()].some((known) => known.startsWith(key));
  const unknown = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(keyInCode)]
      .filter(([, quote, key = "", end]) => !isKnown(key, end === quote))
      .map(([, , key]) => `${file}: ${key}`),
  );
  expect(unknown).toEqual([]);
});

test("what the main process writes is known to the window word for word", () => {
  const sources = import.meta.glob<string>(
    ["../../shell/**/*.ts", "../../../../packages/*/src/**/*.ts", "!../../**/*.test.ts"],
    { query: "?raw", import: "default", eager: true },
  );
  // Joins literals that the sources split with a plus sign: "ab" + "cd" becomes "abcd", so a
  // sentence broken over lines is still found.
  const written = Object.values(sources)
    .join("\n")
    .replaceAll(/" \+\s*"/g, "");
  // Put under `told` so that its keys read like those of the window's texts and can be compared
  // with them.
  const inOtherWords = textsOf({ told: asWritten() });
  expect([...inOtherWords.keys()].filter((key) => !chinese.has(key))).toEqual([]);
  // Where the main process words a sentence differently, that wording is searched for in place of
  // the window's Chinese text.
  const told = [...chinese].filter(([key]) => key.startsWith("told.") && !inOtherWords.has(key));
  // Only the words between placeholders are searched. Their backslashes are doubled below, since
  // the sources are raw text, where a literal writes one as two.
  const parts = [...told, ...inOtherWords].flatMap(([, text]) => [text].flat().flatMap(wordsOf));
  // Some sentences are put together from pieces.
  const pieces = parts.flatMap((part) => part.replaceAll("\\", "\\\\").split(/[\s）。]+/));
  expect(pieces.filter((piece) => !written.includes(piece))).toEqual([]);
});

test("whatever the contracts can name has a text", () => {
  // Each prefix is joined directly to its values, so it must bring its own dot or underscore. A
  // tier needs two texts, its name and one ending in "Hint".
  const families: Record<string, readonly string[]> = {
    "agent.tool.": CATALOGUE_ORDER,
    "chain.node.": CHAIN_NODE_ORDER,
    "craft.category.": CRAFT_CARD_CATEGORY_VALUES,
    "craft.phase.": CRAFT_DISTILL_PHASES,
    "craft.rank.": CRAFT_TEACHING_RANKS,
    "craft.status.": CRAFT_CARD_STATUSES,
    "creative.tabs.": patchFieldSchema.options,
    "decon.canonDomain.": DECON_CANON_DOMAINS,
    "decon.dim.": DECON_DIMENSION_IDS,
    "decon.dimGranularity.": DECON_DIMENSION_IDS,
    "decon.entityType.": DECON_ENTITY_TYPES,
    "decon.reportKind.": DECON_REPORT_KINDS,
    "decon.review.": DECON_REVIEW_CHECKPOINTS,
    "decon.status.": DECON_JOB_STATUSES,
    "decon.tier.": DECON_TIERS.flatMap((tier) => [tier, `${tier}Hint`]),
    "materials.format.": MATERIAL_FORMATS,
    "materials.online.category.": MATERIAL_ONLINE_CATEGORIES,
    "materials.tier.": materialTierSchema.options,
    "researchSettings.proxy_": researchProxyModeSchema.options,
    "researchSettings.wikiKind_": wikiSearchKindSchema.options,
    "settingPage.status.": assetCardStatusSchema.options,
    "settingPage.tier.": assetCardTierSchema.options,
    "settingPage.type.": assetCardTypeSchema.options,
    "structure.lineDisplacement.": lineDisplacementSchema.options,
    "structure.lineTopology.": lineTopologyRoleSchema.options,
    "worldState.axisLabels.": worldPatchAxisSchema.options,
    "worldState.issueLabels.": worldIssueCodeSchema.options,
  };
  const missing = Object.entries(families).flatMap(([family, values]) =>
    values.map((value) => family + value).filter((key) => !english.has(key)),
  );
  expect(missing).toEqual([]);
  // Apart from its text, a tool also needs an icon in the panel's table.
  expect(CATALOGUE_ORDER.filter((tool) => !TOOL_ICONS.has(tool))).toEqual([]);
});

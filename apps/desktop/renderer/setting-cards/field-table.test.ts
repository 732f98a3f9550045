/*
 * Holds the form's field table against the card schemas. For each type, the schema is turned into
 * JSON Schema and flattened into pairs of path and kind, which must equal the pairs that the table
 * lists, apart from the fields edited outside the groups. Every field and group must also have a
 * text in both languages, and the order of the displayed groups is pinned for two types.
 */
import {
  type AssetCardType,
  assetCardBaseSchema,
  assetCardSchema,
  assetCardTypeSchema,
} from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { z } from "zod";
import { translate } from "../locales/translate";
import { fieldI18nKey, groupLabelFor } from "./card-labels";
import { displayGroups, FIELD_SPEC } from "./field-table";

/** What the form edits outside its groups, or only shows. */
const OUTSIDE_GROUPS = ["id", "type", "name", "status", "tier", "relationships", "details"];

type JsonSchema = z.core.JSONSchema.BaseSchema;

/** The paths of a record's fields and the kinds of their values, as its schema has them. */
function fieldsOf(schema: JsonSchema, prefix = ""): [string, string][] {
  return Object.entries(schema.properties ?? {}).flatMap(([name, property]) => {
    const options = (property as JsonSchema).anyOf as JsonSchema[] | undefined;
    // A nullable field appears as `anyOf` with a null branch; the first other branch tells its
    // kind.
    const value = options?.find(({ type }) => type !== "null") ?? (property as JsonSchema);
    const path = prefix + name;
    // Only an object with listed properties is walked into. One without them counts as a single
    // field.
    return value.type === "object" && value.properties ? fieldsOf(value, `${path}.`) : [[path, String(value.type)]];
  });
}

const KINDS = {
  text: "string",
  textarea: "string",
  select: "string",
  "string[]": "array",
  number: "number",
  boolean: "boolean",
};

test.each(assetCardTypeSchema.options)("the form of a %s names every field of its card, in both languages", (type) => {
  const record = assetCardSchema.options.find((option) => option.shape.type.value === type);
  const known = fieldsOf(z.toJSONSchema(record ?? assetCardBaseSchema, { io: "input" }));
  const fields = FIELD_SPEC[type].flatMap((group) => group.fields);
  const named = fields.map(({ path, control }) => [path, KINDS[control]]);
  // Each pair becomes a text such as "basics.age,string", so the order of fields does not matter,
  // but a missing, extra or doubled one does.
  const sorted = (list: string[][]) => list.map(String).sort();
  expect(sorted(named)).toEqual(sorted(known.filter(([path]) => !OUTSIDE_GROUPS.includes(path))));

  for (const locale of ["zh-CN", "en-US"]) {
    const t = (key: string) => translate(locale, key);
    // A lookup that gives back the key itself counts as a missing text.
    const untold = fields.map(({ path }) => fieldI18nKey(type, path)).filter((key) => t(key) === key);
    expect(untold).toEqual([]);
    expect(FIELD_SPEC[type].filter(({ key }) => groupLabelFor(key, t).includes("settingPage"))).toEqual([]);
  }
});

test("what writing prompts tell of a card comes first in its form", () => {
  const keys = (type: AssetCardType) => displayGroups(type).map(({ key }) => key);
  expect(keys("rule")).toEqual([
    ...[
      "definition",
      "boundaries",
      "secrets",
      "basics",
      "mechanism",
      "costs",
      "ecologicalImpact",
      "cognition",
      "origin",
    ],
    ...["narrative", "writingCheatSheet", "worldAndCanon", "base"],
  ]);
  expect(keys("character").slice(0, 4)).toEqual(["personality", "desireAndBottomline", "secrets", "basics"]);
});

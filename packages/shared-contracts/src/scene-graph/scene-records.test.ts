/*
 * Parses literal records through the scene schemas to fix which defaults are filled in, which keys
 * are dropped and which path a refusal reports. `scene` and `line` are the smallest valid records,
 * which many cases spread and then vary.
 */
import { expect, test } from "vitest";
import {
  sceneEdgeSchema,
  sceneGraphSchema,
  sceneLineSchema,
  sceneNodeSchema,
  sceneNodeWritePartial,
} from "./scene-records";

const scene = { id: "s1", storyTime: 3, presentationOrder: { chapter: 1, pos: 0 } };
const line = { id: "main", name: "主线" };

test("missing fields take their defaults, unknown ones go", () => {
  expect(sceneGraphSchema.parse({})).toEqual({
    nodes: [],
    edges: [],
    lines: [],
    art_overrides: [],
    version: 0,
    updatedBy: "agent",
  });
  expect(sceneNodeSchema.parse({ ...scene, mood: "dark" })).toEqual({ ...scene, lineTags: [], role: "normal" });
  expect(sceneLineSchema.parse({ ...line, weight: { value: 0.5 } })).toEqual({
    ...line,
    topology_role: "converging",
    displacement: "none",
    visibility: { status: "open" },
    weight: { value: 0.5, mode: "equal" },
  });
  // The "open" member of the union declares no `target`, so a leftover one is stripped, not
  // refused.
  const open = sceneLineSchema.parse({ ...line, visibility: { status: "open", target: "s9" } });
  expect(open.visibility).toEqual({ status: "open" });
});

// Rows hold one fault apiece, since the whole list of paths is compared. The partial schema lets
// `storyTime` be absent but still refuses -1, and `title` may be absent but not null.
test.each([
  [sceneNodeSchema, { ...scene, storyTime: 1.5 }, "storyTime"],
  [sceneNodeSchema, { ...scene, storyTime: undefined }, "storyTime"],
  [sceneNodeSchema, { ...scene, presentationSpans: [] }, "presentationSpans"],
  [sceneNodeSchema, { ...scene, title: null }, "title"],
  [sceneLineSchema, { ...line, visibility: { status: "hidden-until" } }, "visibility.target"],
  [sceneLineSchema, { ...line, weight: { value: -1 } }, "weight.value"],
  [sceneEdgeSchema, { id: "e", from: "a", to: "b", type: "THEME" }, "type"],
  [sceneGraphSchema, { nodes: [scene, { ...scene, id: "" }] }, "nodes.1.id"],
  [sceneNodeWritePartial, { title: "夜" }, "id"],
  [sceneNodeWritePartial, { id: "s1", storyTime: -1 }, "storyTime"],
])("%#: a wrong value is refused with its path", (schema, value, path) => {
  const result = schema.safeParse(value);
  expect(result.error?.issues.map((issue) => issue.path.join("."))).toEqual([path]);
});

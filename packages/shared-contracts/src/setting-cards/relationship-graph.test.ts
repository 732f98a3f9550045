/*
 * Checks the graph schema alone, from an empty object up to a filled graph, and then with single
 * wrong values.
 */
import { expect, test } from "vitest";
import { relationshipGraphSchema } from "./relationship-graph";

const node = { id: "n1", assetCardId: "c1", label: "", type: "character" };
/**
 * No node is called "nobody", yet the graph parses: the schema does not match the ends of an edge
 * to the nodes. Strength may be a fraction.
 */
const edge = { id: "e1", from: "n1", to: "nobody", relationType: "debt", strength: 2.5 };

test("a graph fills in its defaults and keeps its layout as drawn", () => {
  expect(relationshipGraphSchema.parse({})).toEqual({ nodes: [], edges: [], version: 0, updatedBy: "agent" });
  const layout = { n1: { x: 4, pins: [null, "左"] } };
  // The unknown `zoom` is dropped, while layout comes back whole.
  expect(relationshipGraphSchema.parse({ nodes: [node], edges: [edge], layout, zoom: 2 })).toEqual({
    nodes: [{ ...node, locked: false }],
    edges: [{ ...edge, sourceRefs: [], locked: false }],
    layout,
    version: 0,
    updatedBy: "agent",
  });
});

// Nodes and edges default to [], so each row can give just the part that is wrong.
test.each([
  { nodes: [{ ...node, type: "image" }] },
  { nodes: [{ ...node, label: undefined }] },
  { edges: [{ ...edge, strength: 10.5 }] },
  { edges: [{ ...edge, relationType: "师徒" }] },
  { edges: [{ ...edge, sourceRefs: null }] },
  { version: 1.5 },
  { updatedBy: "model" },
])("one wrong value refuses the graph: %j", (fault) => {
  expect(relationshipGraphSchema.safeParse(fault).success).toBe(false);
});

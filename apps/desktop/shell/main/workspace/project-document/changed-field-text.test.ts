/*
 * Compares `writeChangedField` on random values with `writeYaml` on the whole field: where it
 * returns a text, both must agree to the last character. Returning nothing is allowed.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { writeChangedField } from "./changed-field-text";
import { writeYaml } from "./yaml-text";

const texts = fc.constantFrom("雨夜", "No", "", "一\n- 二\n  - 三\n    - 四", "- 五", "    - 六\n", "a: b # c");
const items = fc.array(fc.record({ title: texts, tags: fc.array(texts, { maxLength: 2 }) }), { maxLength: 5 });
const fields = fc.oneof(items, fc.record({ nodes: items, note: texts, y: items, edges: items }));

it("writes a changed field as if all of it were new", () => {
  let copies = 0;
  // Repeats up to two items from each place ahead of the list: [A, B, C] with place 1 and added X
  // becomes [B, C, X, A, B, C]. A place past the end adds nothing.
  const change = (list: unknown[], places: number[], added: unknown[]) => [
    ...places.flatMap((place) => list.slice(place, place + 2)),
    ...added,
    ...list,
  ];
  const property = fc.property(fields, fc.array(fc.nat(5), { maxLength: 3 }), items, (value, places, added) => {
    const former = { value, text: Buffer.from(writeYaml({ field: value })) };
    const next = Array.isArray(value)
      ? change(value, places, added)
      : { ...value, edges: value.nodes, nodes: change(value.nodes, places, added) };
    const text = writeChangedField("field", next, former);
    if (!text) return;
    copies++;
    expect(Buffer.from(text).toString()).toBe(writeYaml({ field: next }));
  });
  fc.assert(property, { numRuns: 1000 });
  // Without this, a function that never returned a text would pass.
  expect(copies).toBeGreaterThan(100);
});

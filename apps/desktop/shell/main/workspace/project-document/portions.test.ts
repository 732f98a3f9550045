/*
 * Cuts readings into portions and adds them up again, which must give an equal value.
 */
import { expect, it } from "vitest";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { addPortion, cutIntoPortions } from "./portions";

// The 250 chapters need three batches of at most 100.
it.each([
  { document: sampleDocument({ chapters: 250 }), damage: undefined },
  { refusal: "no document", isReadable: true },
  undefined,
])("adds up to what was cut", (reading) => {
  const whole = {};
  for (const portion of cutIntoPortions(reading, ["reading"])) addPortion(whole, structuredClone(portion));
  expect(whole).toEqual({ reading });
});

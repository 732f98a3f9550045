/*
 * Applies the computed changes to real documents, checking the resulting text and where a caret
 * ends up.
 */
import { ChangeSet, Text } from "@codemirror/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { changesTo } from "./changes-to";

it("makes any text of any other, and replaces only what differs", () => {
  // So few different lines make repeated and empty ones common.
  const text = fc.array(fc.constantFrom("", "灯", "灯灭", "雨"), { maxLength: 7 }).map((lines) => lines.join("\n"));
  const apply = (former: string, next: string) => {
    const document = Text.of(former.split("\n"));
    const changes = ChangeSet.of(changesTo(document, next), document.length);
    return { text: changes.apply(document).toString(), caret: (place: number) => changes.mapPos(place) };
  };
  fc.assert(
    fc.property(text, text, (former, next) => {
      expect(apply(former, next).text).toBe(next);
    }),
  );
  // Offset 3 moves to 6 for the three letters put before it; 又二 lands behind the caret.
  expect(apply("一\n二\n三", "别人的一\n二又二\n三").caret("一\n二".length)).toBe("别人的一\n二".length);
});

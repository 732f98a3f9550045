// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import type { CardRecord } from "../card-paths";
import { CardForm } from "./card-form";

// React expects this flag wherever `act` is used, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

/**
 * `own` and `voice` are not touched by the tests, so comparing whole cards also shows that a save
 * carries them along.
 */
const stored: CardRecord = {
  id: "card-1",
  name: "沈砚",
  type: "character",
  status: "active",
  voice: { speechStyle: "慢" },
  details: { 台阶: 113 },
  own: [1],
};

/**
 * Mounts the form in the document and collects what it saves. Saves are not fed back: a test calls
 * `draw` with a card to play the parent's answer. `t` returns the key with the index, so the first
 * key field is found as `settingPage.kvKeyAria1`.
 */
function showForm() {
  const saved: CardRecord[] = [];
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const draw = (card: CardRecord) =>
    act(() =>
      root.render(
        <CardForm
          card={card}
          type="character"
          onSave={(changed) => saved.push(changed)}
          readOnly={false}
          onDeleteRequest={() => undefined}
          nameOf={(cardId) => (cardId === "card-2" ? "顾连城" : undefined)}
          t={(key, vars) => `${key}${vars?.index ?? ""}`}
        />,
      ),
    );
  draw(stored);
  const close = () => act(() => root.unmount());
  const field = (name: string) => document.querySelector(`[aria-label="${name}"]`) as HTMLInputElement;
  const type = (name: string, text: string) =>
    act(() => {
      const input = field(name);
      input.focus();
      // React puts its own value setter on the input to track changes. Calling the prototype's
      // setter goes around it, so the input event counts as a real edit.
      Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), "value")?.set?.call(input, text);
      input.dispatchEvent(new Event("input", { bubbles: true }));
    });
  return { saved, draw, field, type, close };
}

test("a word in a field of chips is added when the field is left", () => {
  const { saved, field, type, close } = showForm();
  const box = [...document.querySelectorAll<HTMLInputElement>("input")].find((input) =>
    /addChip/.test(input.placeholder),
  );
  const name = box?.getAttribute("aria-label") ?? "";
  type(name, "守灯人");
  act(() => field(name).blur());
  expect(JSON.stringify(saved)).toContain('["守灯人"]');
  expect(field(name).value).toBe("");
  close();
  // Leaving the form flushes its fields once more, and with nothing left to store that must not
  // save again.
  expect(saved).toHaveLength(1);
});

test("what is typed outlives changes elsewhere, and is stored with the cursor still in it", () => {
  const { saved, draw, field, type, close } = showForm();
  type("settingPage.kvKeyAria1", "石阶");
  // The clone is a new object with equal content, so the rows must be kept by content and not by
  // identity.
  draw(structuredClone(stored)); // another card was edited
  expect(field("settingPage.kvKeyAria1").value).toBe("石阶");
  act(flushPendingEditorContent);
  // Only the key was edited, so 113 is still a number.
  const renamedKey = { ...stored, details: { 石阶: 113 } };
  expect(saved).toEqual([renamedKey]);

  // Now the stored details differ from what the table last gave, so its rows are made anew.
  draw({ ...renamedKey, details: { 石阶: 99 } }); // this one was
  expect(field("settingPage.kvValueAria1").value).toBe("99");
  type("settingPage.head.name", " 沈郎 ");
  close();
  // The name was still being typed when the form closed. It is saved trimmed, on top of the card
  // with 99 and not the one with 113.
  expect(saved.slice(1)).toEqual([{ ...renamedKey, name: "沈郎", details: { 石阶: 99 } }]);
});

test("a relation names the other card, or its id when that card is gone", () => {
  const { draw, close } = showForm();
  const to = (targetId: string) => ({ targetId, relationType: "旧识" });
  // `nameOf` knows `card-2` alone, so the second line falls back on the id.
  draw({ ...stored, relationships: [to("card-2"), to("card-3")] });
  expect([...document.querySelectorAll("li")].map((line) => line.textContent)).toEqual([
    "顾连城 · 旧识",
    "card-3 · 旧识",
  ]);
  close();
});

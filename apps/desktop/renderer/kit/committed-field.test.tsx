// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, test, vi } from "vitest";
import { flushPendingEditorContent } from "../store/file-tabs/editor-flush";
import { useCommittedField } from "./committed-field";
import { TextInput } from "./text-input";

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

/**
 * Filled by `commit` below and emptied in place before each test.
 */
const commits: string[] = [];
/**
 * What `commit` returns: undefined for a plain commit, a promise for a save that takes time or is
 * refused.
 */
let answer: Promise<unknown> | undefined;
let commitsWhileTyping = false;
beforeEach(() => {
  commits.length = 0;
  answer = undefined;
  commitsWhileTyping = false;
});

function Name({ stored }: { stored: string }) {
  const field = useCommittedField({
    stored,
    commitsWhileTyping,
    commit(text) {
      commits.push(text);
      return answer;
    },
  });
  return <TextInput aria-label="name" {...field} />;
}

function showField() {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // Renders into the same root, so the field keeps its state and only `stored` changes.
  const draw = (stored: string) => act(() => root.render(<Name stored={stored} />));
  draw("林晚");
  // Containers of earlier tests stay in the body, so the last one is wanted.
  const input = document.querySelector("div:last-of-type > input") as HTMLInputElement;
  const type = (text: string) =>
    act(() => {
      // React keeps track of values assigned to the element itself and would then ignore the event
      // as no change; the prototype's setter goes round that.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, text);
      input.dispatchEvent(new Event("input", { bubbles: true }));
    });
  return { root, draw, input, type };
}

test("a stored change waits until the author has left the field", () => {
  const { root, draw, input, type } = showField();
  draw("沈哥儿");
  expect(input.value).toBe("沈哥儿");

  act(() => input.focus());
  draw("阿迟");
  expect(input.value).toBe("沈哥儿");
  act(() => input.blur());
  expect([input.value, commits]).toEqual(["阿迟", []]);

  act(() => input.focus());
  type("阿迟 ");
  act(() => input.blur());
  // `stored` never took the space, so the field falls back to it after the commit.
  expect([input.value, commits], "stored as it was: the field shows that").toEqual(["阿迟", ["阿迟 "]]);
  act(() => root.unmount());
  expect(commits).toHaveLength(1);
});

test("what was typed is committed once, by a save or by closing, with the cursor still in it", () => {
  const { root, input, type } = showField();
  act(() => input.focus());
  type("林晚秋");
  // The second flush finds nothing new to commit.
  act(flushPendingEditorContent);
  act(flushPendingEditorContent);
  expect([input.value, commits]).toEqual(["林晚秋", ["林晚秋"]]);
  type("林晚秋水");
  act(() => root.unmount());
  expect(commits).toEqual(["林晚秋", "林晚秋水"]);
});

test("a long text is also committed while the author types, and stays as it is typed", () => {
  vi.useFakeTimers();
  commitsWhileTyping = true;
  const { root, draw, input, type } = showField();
  act(() => input.focus());
  type("林晚 ");
  act(() => vi.advanceTimersByTime(2000));
  // The stored text comes back without the space, which must not vanish under the cursor.
  draw("林晚");
  expect([input.value, commits]).toEqual(["林晚 ", ["林晚 "]]);
  act(() => input.blur());
  act(() => root.unmount());
  // Neither leaving nor closing commits the same text again.
  expect(commits).toHaveLength(1);
  vi.useRealTimers();
});

test("the typed text stays in sight while its save is under way", async () => {
  const { root, draw, input, type } = showField();
  // Replaced at once, since a promise runs its executor synchronously.
  let finish = (): void => undefined;
  answer = new Promise<void>((resolve) => {
    finish = resolve;
  });
  act(() => input.focus());
  type("林晚秋");
  act(() => input.blur());
  // `stored` is still the old name here, and the save is pending.
  expect(input.value).toBe("林晚秋");
  draw("林晚秋");
  await act(async () => finish());
  expect(input.value).toBe("林晚秋");
  act(() => root.unmount());
});

test("a refused text stays, and is committed again when the author leaves once more", async () => {
  const { root, draw, input, type } = showField();
  const edit = async (text?: string) => {
    act(() => input.focus());
    if (text) type(text);
    await act(async () => input.blur());
  };
  answer = Promise.resolve(false);
  await edit("阿迟");
  draw("沈哥儿");
  // An answer of false is a refusal: the typed text outlasts even a new stored one.
  expect([input.value, commits]).toEqual(["阿迟", ["阿迟"]]);

  answer = Promise.resolve(true);
  await edit();
  // The same text went out again and was accepted, so the field follows `stored`, which was last
  // drawn as 沈哥儿.
  expect([input.value, commits]).toEqual(["沈哥儿", ["阿迟", "阿迟"]]);
  act(() => root.unmount());
  expect(commits).toHaveLength(2);
});

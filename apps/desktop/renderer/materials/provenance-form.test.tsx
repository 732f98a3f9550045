// @vitest-environment jsdom
import { setImmediate } from "node:timers/promises";
import type { MaterialDetail, MaterialUpdateReply } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../tests/support/answered-later";
import { useAppStore } from "../store/use-app-store";
import { ProvenanceForm } from "./provenance-form";

/**
 * Hoisted above the imports, so that the window has its bridge before the store module runs. The
 * tests replace methods on this same object later.
 */
const main = vi.hoisted(() => {
  // The window's store takes it over when it is loaded.
  const brimelDesktop: Record<string, unknown> = { listMaterials: async () => [] };
  Object.assign(window, { brimelDesktop });
  return brimelDesktop;
});
// Tells React that updates are wrapped in `act`; without it React warns about them.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

/** What is stored, by the id of the material. */
let authors: Record<string, string | null>;
/**
 * Updates that were asked for and wait for a test to answer them, in the order they were sent.
 */
let updates: ReturnType<
  typeof answeredLater<[{ materialId: string; patch: { author: string | null } }], MaterialUpdateReply>
>;
let root: Root;

/**
 * Reads `authors` when it is called, so a material loaded after an accepted change carries the new
 * author.
 */
const detailOf = (materialId: string): MaterialDetail => {
  const provenance = { medium: "手抄本", tier: "original", author: authors[materialId] };
  return { material: { materialId, name: `${materialId} 的名字`, provenance } } as MaterialDetail;
};

beforeEach(() => {
  authors = { a: "张岱", b: null };
  updates = answeredLater();
  main.getMaterial = async ({ materialId }: { materialId: string }) => detailOf(materialId);
  main.updateMaterialProvenance = updates.request;
  root = createRoot(document.body.appendChild(document.createElement("div")));
});
afterEach(() =>
  act(async () => {
    // The form goes first, so that emptying the store does not render it again. The store is
    // shared by the tests and has to be emptied.
    root.unmount();
    useAppStore.getState().clearMaterialDetail();
  }),
);

/**
 * The key makes React build a new form for another material, which is how opening one leaves the
 * other.
 */
async function open(materialId: string) {
  await act(async () => {
    void useAppStore.getState().loadMaterialDetail(materialId);
    root.render(<ProvenanceForm key={materialId} materialId={materialId} />);
    // Gives the promises of the load a turn to settle while `act` is still collecting updates.
    await setImmediate();
  });
}
function author(): HTMLInputElement {
  const label = [...document.querySelectorAll("label")].filter(({ textContent }) => textContent === "Author").at(-1);
  return label?.control as HTMLInputElement;
}
const type = (text: string) =>
  act(async () => {
    author().focus();
    // React tracks the value set on the element itself. Going through the prototype's setter
    // leaves that record old, so the input event counts as a change.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(author(), text);
    author().dispatchEvent(new Event("input", { bubbles: true }));
  });
const leave = () => act(async () => author().blur());
/**
 * Answers the update at this place in the sending order. The author is stored before the answer
 * goes out, as a reload may follow it.
 */
const accept = (place: number) =>
  act(async () => {
    const { args, answer } = updates.asked[place] ?? expect.fail("nothing was sent");
    authors[args[0].materialId] = args[0].patch.author;
    await answer({ ok: true, material: detailOf(args[0].materialId).material });
  });
const sent = () => updates.asked.map(({ args: [{ materialId, patch }] }) => [materialId, patch.author]);

it("stores what was typed for the material it was typed for, when the author leaves it by opening another", async () => {
  await open("a");
  await type(" 陶庵 ");
  await open("b");
  expect(author().value).toBe("");
  await type("无名氏");
  await accept(0);
  // The answer for "a" came while "b" was being typed in: it must not touch that text. The spaces
  // around 陶庵 were trimmed before sending.
  expect([author().value, sent()]).toEqual(["无名氏", [["a", "陶庵"]]]);
  await leave();
  await accept(1);
  expect([author().value, authors]).toEqual(["无名氏", { a: "陶庵", b: "无名氏" }]);
});

it("sends what differs from the last text sent, and a refused text again", async () => {
  await open("a");
  await type("张岱 ");
  await leave();
  // Trimmed, the text equals the stored one, so there is nothing to send.
  expect(sent()).toEqual([]);
  await type("陶庵");
  await leave();
  // Back to what is still stored while the change is on its way.
  await type("张岱");
  // 张岱 is still the stored author, but 陶庵 is on its way. Comparing with the stored value alone
  // would skip this change and leave 陶庵 behind.
  await leave();
  await accept(0);
  await accept(1);
  expect([author().value, authors.a]).toEqual(["张岱", "张岱"]);

  await type("");
  await leave();
  // The third request, which clears the author, is refused.
  await act(async () => updates.asked[2]?.answer({ ok: false, error: "operation-failed", message: "磁盘已满" }));
  expect(author().value).toBe("");
  await act(async () => author().focus());
  await leave();
  // The first two changes are skipped. The refused one was sent again on leaving, although the
  // text had not changed in between.
  expect(sent().slice(2)).toEqual([
    ["a", null],
    ["a", null],
  ]);
});

it("never shows the values of the material that was open before", async () => {
  await open("a");
  // From here on loading is held back, so the store keeps "a" while "b" is open.
  const details = answeredLater<[{ materialId: string }], MaterialDetail | null>();
  main.getMaterial = details.request;
  await open("b");
  // Empty and disabled, rather than filled with the author of "a".
  expect([author().value, author().disabled]).toEqual(["", true]);
  await act(async () => details.asked[0]?.answer(detailOf("b")));
  expect(author().disabled).toBe(false);
});

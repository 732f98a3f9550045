/*
 * Tests which loads may begin and which may write. The promises are settled by hand, so an older
 * load can be answered after a newer one. The lists of texts written and loads begun then show
 * what got through.
 */
import { expect, it } from "vitest";
import { createLatestRequest } from "./latest-request";

/** A load whose answer comes when the test says so. */
function pendingLoad(written: string[], text: string) {
  const answers: (() => void)[] = [];
  const load = async (isNewest: () => boolean) => {
    await new Promise<void>((resolve) => answers.push(resolve));
    if (isNewest()) written.push(text);
  };
  return { load, answer: () => answers.shift()?.() };
}

it("lets only the newest load write, and joins an equal one under way", async () => {
  const list = createLatestRequest();
  const written: string[] = [];
  const first = pendingLoad(written, "first");
  const third = pendingLoad(written, "third");

  const firstEnded = list.join("a", first.load);
  expect(list.join("a", pendingLoad(written, "second").load)).toBe(firstEnded);
  const thirdEnded = list.restart("a", third.load);
  third.answer();
  await thirdEnded;
  // The older load ends last, yet writes nothing, because the restart has taken its place.
  first.answer();
  await firstEnded;
  expect(written).toEqual(["third"]);

  const late = pendingLoad(written, "late");
  const lateEnded = list.join("a", late.load);
  // This also forgets the load under way, so the next `join` with the same key begins anew instead
  // of joining the late one.
  list.supersede();
  const next = pendingLoad(written, "next");
  const nextEnded = list.join("a", next.load);
  late.answer();
  next.answer();
  await Promise.all([lateEnded, nextEnded]);
  expect(written).toEqual(["third", "next"]);
});

it("refreshes once for all who ask during a load, and not when something else is wanted by then", async () => {
  const detail = createLatestRequest();
  const begun: string[] = [];
  const answers: (() => void)[] = [];
  const load = (name: string) => () => {
    begun.push(name);
    return new Promise<void>((resolve) => answers.push(resolve));
  };
  const first = detail.refresh("a", load("first"));
  void detail.refresh("a", load("second"));
  void detail.refresh("a", load("third"));
  expect(begun).toEqual(["first"]);
  answers[0]?.();
  // The waiting refresh was attached to this promise earlier, so "second" has begun by the time
  // the test goes on. "third" shares its promise and never begins.
  await first;
  expect(begun).toEqual(["first", "second"]);

  const dropped = detail.refresh("a", load("dropped"));
  // Another key begins at once and becomes the newest, so the waiting refresh of "a" resolves
  // without loading.
  void detail.refresh("b", load("other"));
  answers[1]?.();
  await dropped;
  expect(begun).toEqual(["first", "second", "other"]);
});

it("begins anew after a failure, which reaches who asked", async () => {
  const list = createLatestRequest();
  await expect(list.join("a", async () => Promise.reject(new Error("offline")))).rejects.toThrow("offline");
  let loads = 0;
  await list.join("a", async () => void loads++);
  // Joining works only while a load is under way; the one before has ended, so this counts as a
  // second load.
  await list.join("a", async () => void loads++);
  expect(loads).toBe(2);
});

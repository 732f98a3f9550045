/*
 * Overlaps three operations that write to one list, whose order then shows which of them waited.
 */
import { expect, it } from "vitest";
import { withProjectLock } from "./project-lock";

it("runs one operation of a project at a time, in their order, and others beside them", async () => {
  const heard: string[] = [];
  const operation =
    (name: string, fails = false) =>
    async () => {
      heard.push(`${name} begins`);
      await new Promise((resolve) => setTimeout(resolve, 5));
      heard.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  const results = await Promise.allSettled([
    withProjectLock("/书/长夜", operation("一", true)),
    withProjectLock("/书/./长夜/", operation("二")),
    withProjectLock("/书/断桥", () => heard.push("三")),
  ]);
  // The second path normalizes to the first, so 二 waits, and runs although 一 failed. 三 yields 2,
  // the length of the list after its push.
  expect(heard).toEqual(["一 begins", "三", "一 ends", "二 begins", "二 ends"]);
  expect(results).toMatchObject([{ reason: { message: "一" } }, { value: "二" }, { value: 2 }]);
});

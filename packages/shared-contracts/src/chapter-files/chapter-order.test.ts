import { expect, test } from "vitest";
import { sortChapterOrderingEntries } from "./chapter-order";

const file = (fileName: string, explicitOrder: number | null = null) => ({ fileName, explicitOrder });

test("chapters stand by their given order, the others behind them by name", () => {
  const entries = [file("第10章.md"), file("第2章.md"), file("zzz.md", 1), file("aaa.md", 3)];
  const names = sortChapterOrderingEntries(entries).map(({ fileName }) => fileName);
  expect(names).toEqual(["zzz.md", "aaa.md", "第2章.md", "第10章.md"]);
  expect(entries[0]?.fileName).toBe("第10章.md");
});

import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

/**
 * Such a rule is asked of every element of the window, whatever stands before its ">". From then on, a paragraph or row that
 * comes or goes has the window work out the styles of all its siblings anew: thousands in a long chapter.
 */
const ASKED_OF_EVERY_SIBLING = /(?:[+~] *\*|[> ](?:[a-z]+)?:(?:nth-[a-z-]+\(|[a-z]+-of-type))/;

test("no rule makes the window style long lists anew at every change", () => {
  const renderer = fileURLToPath(new URL("..", import.meta.url));
  const sheets = readdirSync(renderer, { recursive: true, encoding: "utf8" }).filter((file) => file.endsWith(".css"));
  expect(sheets.length).toBeGreaterThan(100);
  const found = sheets.flatMap((file) =>
    readFileSync(renderer + file, "utf8")
      .split("\n")
      .filter((line) => ASKED_OF_EVERY_SIBLING.test(line))
      .map((line) => `${file}: ${line.trim()}`),
  );
  expect(found).toEqual([]);
});

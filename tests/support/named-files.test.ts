/*
 * Checks that the code files named in backticks in the Markdown guides exist, by searching one
 * list of the repository's paths for each name.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";

const repository = fileURLToPath(new URL("../..", import.meta.url));

it("the guides name only files that exist", () => {
  const files = ["apps", "packages", "tests", "bench", "scripts", "docs"].flatMap((folder) =>
    readdirSync(join(repository, folder), { recursive: true, encoding: "utf8" }).map((path) => `/${folder}/${path}`),
  );
  const guides = files.filter((path) => path.endsWith(".md") && !path.includes("/node_modules/"));
  // Leading `../` are dropped, and the rest must match a path's end from a slash on: `refusals.ts`
  // is found in any folder, but not as the tail of `old-refusals.ts`.
  const missing = guides.flatMap((guide) =>
    [...readFileSync(join(repository, guide), "utf8").matchAll(/`(?:\.\.\/)*([\w./-]+\.(?:tsx?|mjs|css))`/g)]
      .filter(([, named]) => !files.some((path) => path.endsWith(`/${named}`)))
      .map(([, named]) => `${guide}: ${named}`),
  );
  // Without a known guide in the list, a search that found no guides would pass.
  expect(guides).toContain("/docs/architecture.md");
  expect(missing).toEqual([]);
});

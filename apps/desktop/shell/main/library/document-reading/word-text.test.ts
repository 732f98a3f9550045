import { expect, it } from "vitest";
import { wordFile } from "../../../../../../tests/support/document-files";
import { extractDocxText } from "./word-text";

it("reads headings that only their style shows, and footnotes", async () => {
  const reference = '</w:t></w:r><w:r><w:footnoteReference w:id="1"/></w:r><w:r><w:t>';
  const file = wordFile(
    [
      ["", "井底</w:t><w:tab/><w:t>12"],
      ["Heading1", "井底"],
      ["", `雪落了一夜${reference}。`],
      ["", "# 不是标题"],
    ],
    ["一九二七年冬。"],
  );
  expect(await extractDocxText(file)).toBe(
    "井底……12\n\n# 井底\n\n雪落了一夜[1]。\n\n\\# 不是标题\n\n[1]一九二七年冬。",
  );
});

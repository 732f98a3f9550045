/*
 * Checks the markdown file that is rendered from an agent definition, and the two readers that get
 * the content hash and the name back out of such a file. A small made-up definition serves for the
 * exact cases, and the two real ones show that they render as well.
 */
import { expect, it } from "vitest";
import { TESSARY_BRIDGE_AGENT, TESSARY_TEXT_AGENT } from "./agent-definitions";
import { parseAgentFrontmatterName, renderAgentMarkdown, tessaryAgentContentHash } from "./agent-markdown";

const render = (changes: object = {}) =>
  renderAgentMarkdown({ name: "a-b", description: "写", body: "文", ...changes });

it("renders an agent's file, known by the marker at its end", () => {
  // The space before the body and the blank lines after it are trimmed, so the marker follows the
  // text directly.
  expect(render({ body: " 文\n\n" })).toMatch(/^---\nname: a-b\ndescription: 写\n---\n文\n<!-- .+:[0-9a-f]{12} -->\n$/);
  expect(renderAgentMarkdown(TESSARY_TEXT_AGENT)).toMatch(/^---\nname: .+\ndescription: .+\ninheritMcp: false\n---\n/);
  expect(renderAgentMarkdown(TESSARY_BRIDGE_AGENT)).toMatch(/^---\nname: .+\ndescription: .+\n---\n/);
  // Each of the last three renderings differs from the first in one part, so four distinct hashes
  // prove that name, description and body all count.
  const hashes = [{}, { name: "a-c" }, { description: "改" }, { body: "章" }].map((changes) =>
    tessaryAgentContentHash(render(changes)),
  );
  expect(new Set(hashes).size).toBe(4);
});

// Quotes appear only where YAML would misread the bare text, as with a colon and a space, a
// leading dash or a trailing space. Quotation marks inside a text need none.
it.each([
  ["a: b", '"a: b"'],
  ["", '""'],
  ["- a", '"- a"'],
  ["]a", '"]a"'],
  ["a ", '"a "'],
  ['说"好"', '说"好"'],
])("writes the description %j as %s", (description, scalar) => {
  expect(render({ description })).toContain(`\ndescription: ${scalar}\n`);
});

it("refuses a description of several lines", () => {
  const description = `a\n${"b".repeat(100)}`;
  // The message shows the first 80 characters: the a, the line break and 78 of the 100 b's. The
  // break counts as one, since the cut comes before the escaping.
  const message = `agent frontmatter scalar must be single-line, got newline: "a\\n${"b".repeat(78)}"…`;
  expect(() => render({ description })).toThrow(new Error(message));
});

it("takes a marker only on the last line with text, and in its exact form", () => {
  const marker = (hash: string) => tessaryAgentContentHash(`文\n<!-- tessary-agent-content-v7:${hash} -->\r\n\n \n`);
  expect(marker("0123456789ab")).toBe("0123456789ab");
  // One digit too few, one too many, and capitals.
  for (const wrong of ["0123456789a", "0123456789abc", "0123456789AB"]) expect(marker(wrong)).toBeUndefined();
  // The rendered file ends in a line break, so the added words form a last line of their own and
  // the marker no longer counts.
  expect(tessaryAgentContentHash(`${render()}作者加的一行`)).toBeUndefined();
  expect(tessaryAgentContentHash("")).toBeUndefined();
});

// Quotes and Windows line ends are accepted. An indented key, a block that is never closed and one
// that is never opened give no name.
it.each([
  ["---\nname: 'tessary-text'\n---\n", "tessary-text"],
  ["---\r\ndescription: x\r\nname: b\r\n---\r\n", "b"],
  ["---\n  name: b\n---\n", undefined],
  ["---\nname: b\n", undefined],
  ["name: b\n---\n", undefined],
])("reads the name in %j", (text, name) => {
  expect(parseAgentFrontmatterName(text)).toBe(name);
});

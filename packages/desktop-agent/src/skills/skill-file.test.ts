/*
 * Checks how the text of a "SKILL.md" becomes fields, and what happens to those that are absent or
 * unknown. The path given to parse supplies the fallback name "night-watch".
 */
import { expect, it } from "vitest";
import { parseSkillFile } from "./skill-file";

const parse = (text: string) => parseSkillFile(text, "/skills/night-watch/SKILL.md");
const withHeader = (header: string) => parse(`---\n${header}\n---\n正文\n`);

it("reads the header and the instructions, whichever line ends the file has", () => {
  const text = `---
name: "巡夜"
description: |
  写夜里的戏。
    多用声音。

不算在内
priority: Required
allowed-tools:
  - read_file
  - 'chapter_read'
visibility: HIDDEN
permission: ReadOnly
---

先听，后看。
`;
  // The blank line ends the description. Each line of it loses two spaces, so the second keeps two
  // of its four.
  const skill = {
    name: "巡夜",
    description: "写夜里的戏。\n  多用声音。",
    priority: "required",
    allowedTools: ["read_file", "chapter_read"],
    visibility: "hidden",
    permission: "readonly",
    prompt: "先听，后看。",
  };
  expect(parse(text)).toMatchObject(skill);
  expect(parse(text.replaceAll("\n", "\r\n"))).toMatchObject(skill);
});

it.each([
  ['allowed-tools: [a, "b", ]', ["a", "b"]],
  ["allowed-tools: a, b", ["a", "b"]],
  ["allowed-tools: []", []],
  ["allowed-tools: \n  - a", ["a"]],
  ["allowed-tools:\n- a", undefined],
  ["name: x", undefined],
])("reads the tools of %j", (header, allowedTools) => {
  // An empty list and no list are different answers: [] against undefined.
  expect(withHeader(header).allowedTools).toEqual(allowedTools);
});

it("is called like its folder when it has no name, and takes nothing from words it does not know", () => {
  expect(withHeader("name:\npriority: urgent\npermission: all")).toMatchObject({
    name: "night-watch",
    priority: undefined,
    permission: undefined,
  });
  // No line break follows the closing dashes, so nothing counts as header and the whole text
  // becomes the prompt.
  const unclosed = "---\nname: 巡夜\n---";
  expect(parse(unclosed)).toMatchObject({ name: "night-watch", prompt: unclosed });
});

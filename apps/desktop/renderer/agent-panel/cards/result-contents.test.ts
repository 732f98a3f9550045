/*
 * Checks how directives are counted in a child agent's JSON answer, and when a message's findings
 * stop being the newest for their chapter.
 */
import { expect, it } from "vitest";
import type { AgentMessage } from "../records";
import { parseChainDirectiveJson } from "./chain-directive-json";
import { isLatestFindingsForChapter } from "./latest-findings";

// Zero and undefined are different answers: an object with a recognised key but no list entries
// counts 0, while prose around the JSON, an array at the top, broken JSON or unknown keys give
// undefined. The fenced first case adds up 2 and 3 to 5.
it.each([
  ['```json\n{"storyDecisions":[1,2],"emotionPoints":[1,2,3]}\n```', 5],
  ['{"emotionTarget":"惧"}', 0],
  ['{"entries":{}}', 0],
  ['好的：{"entries":[1]}', undefined],
  ['[{"entries":[1]}]', undefined],
  ['{"entries":[1', undefined],
  ['{"text":"雨"}', undefined],
  ["", undefined],
])("a child agent's answer %j hands on %s directives", (content, itemCount) => {
  expect(parseChainDirectiveJson(content)?.itemCount).toBe(itemCount);
});

it("findings are out of date once a later message brings others for the same chapter", () => {
  const message = (id: string, chapterId: string): AgentMessage => ({
    id,
    role: "tool",
    content: "",
    createdAt: 1,
    toolResults: [
      {
        toolCallId: id,
        toolName: "write_chapter",
        output: "",
        metadata: { findings: { source: "reader-audit", chapterId, items: [] } },
      },
    ],
  });
  // Chapter 1 comes in "a" and again in "c", so "a" is out of date; "b" stays the newest for
  // chapter 2 although "c" follows it.
  const messages = [message("a", "1"), message("b", "2"), message("c", "1")];
  const isLatest = (id: string, chapterId: string) => isLatestFindingsForChapter(messages, id, chapterId);
  expect([isLatest("a", "1"), isLatest("b", "2"), isLatest("c", "1")]).toEqual([false, true, true]);
});

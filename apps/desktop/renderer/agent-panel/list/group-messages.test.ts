/*
 * Checks how a flat conversation becomes groups, how a changed one is grouped again, and what is
 * told of child agents at work. Small builders make messages whose tags and batch ids decide the
 * grouping, and the expected groups are written as short strings. Regrouping is held against
 * grouping from scratch on random conversations, so groupMessages is the measure for
 * regroupMessages.
 */
import fc from "fast-check";
import { expect, it, vi } from "vitest";
import { noteChildEvent } from "../events/session-memory";
import type { AgentMessage } from "../records";
import { deriveChildActivity, groupMessages, type MessageGroup, regroupMessages } from "./group-messages";

/**
 * The id doubles as the content, so a test about order alone can name a message with one word.
 */
const message = (id: string, content = id, more: Partial<AgentMessage> = {}): AgentMessage => ({
  id,
  role: "assistant",
  content,
  createdAt: 1,
  ...more,
});
const inBatch = (id: string, batchId: string, content?: string) =>
  message(id, content, { batchId, batchKind: "progress" });

const outline = (groups: readonly MessageGroup[]) =>
  groups.map((group) => {
    if (group.type === "single") return group.message.id;
    const ids = group.messages.map(({ id }) => id).join("+");
    return group.type === "batch" ? `batch ${group.batchId}: ${ids}` : `${group.role} ${group.depth}: ${ids}`;
  });

it("folds what a child agent says in a row, and the messages of a batch up to its report", () => {
  // A lone tagged message stays single, and a tag without text still counts, hence a+b. The depth
  // in "d2" ends that row. Inside a batch the tag of "two" is not looked at, and "meanwhile" parts
  // batch B into two groups.
  const groups = groupMessages([
    message("question"),
    message("alone", "[subagent:researcher]查到了"),
    message("answer"),
    message("a", "[subagent:researcher]先看第三章"),
    message("b", "[subagent:researcher]"),
    message("deeper", "[subagent:researcher:d2]再看"),
    inBatch("one", "B"),
    inBatch("two", "B", "[skill:fight]打"),
    message("meanwhile"),
    inBatch("three", "B"),
    message("report", "写完了", { batchId: "B", batchKind: "report" }),
  ]);
  expect(outline(groups)).toEqual([
    ...["question", "alone", "answer", "researcher 1: a+b", "deeper"],
    ...["batch B: one+two", "meanwhile", "batch B: three", "report"],
  ]);
});

it("groups a changed conversation as a new one, and keeps every group that says the same", () => {
  const kinds = ["plain", "[subagent:a]", "[subagent:b]", "[skill:a:d2]", "B1", "B2"];
  // The place is part of the id, and the messages behind the cut count from 100, so an old and a
  // new message never share an id.
  const makeMessage = (kind: string, at: number) =>
    kind.startsWith("B") ? inBatch(`${kind}-${at}`, kind) : message(`${kind}-${at}`, kind);
  const conversation = fc.array(fc.constantFrom(...kinds), { maxLength: 12 });
  fc.assert(
    fc.property(conversation, conversation, fc.nat(12), (kindsBefore, kindsBehind, cut) => {
      const before = kindsBefore.map(makeMessage);
      // A cut beyond the end only appends, an empty tail only shortens, and the rest replaces what
      // stood behind the cut.
      const changed = [...before.slice(0, cut), ...kindsBehind.map((kind, at) => makeMessage(kind, 100 + at))];
      const first = regroupMessages(before, { messages: [], groups: [] });
      expect(first.groups).toEqual(groupMessages(before));
      const second = regroupMessages(changed, first);
      expect(second.groups).toEqual(groupMessages(changed));
      // A copied array with the same message objects must give back the very same group objects,
      // which equality of contents alone would not prove.
      const again = regroupMessages([...changed], second);
      expect(again.groups.every((group, at) => group === second.groups[at])).toBe(true);
    }),
  );
});

it("tells which child agents work: those that write, and for ten seconds those that reported to a running leader", () => {
  vi.useFakeTimers();
  const tool = (id: string, toolName: string) =>
    message(id, "[subagent:reporter]", { role: "tool", toolResults: [{ toolCallId: id, toolName, output: "" }] });
  // All three carry one tag and form one group. Its two tool messages make step 2, and the later
  // one names read_file.
  const quiet = [message("a", "[subagent:reporter]查"), tool("b", "search"), tool("c", "read_file")];
  expect(deriveChildActivity(quiet, true)).toBeUndefined();
  noteChildEvent("[subagent:reporter]");
  const reporter = { source: "subagent", role: "reporter" };
  expect(deriveChildActivity(quiet, true)).toEqual({ roles: [reporter], step: 2, toolName: "read_file" });
  expect(deriveChildActivity(quiet, false)).toBeUndefined();
  vi.advanceTimersByTime(10_001);
  expect(deriveChildActivity(quiet, true)).toBeUndefined();

  // A streaming message makes its group active without a running leader. No tool message stands in
  // it, so the step is 0 and no tool is named.
  const writing = [message("d", "[skill:fight]打"), message("e", "[skill:fight]又打", { streaming: true })];
  expect(deriveChildActivity([...quiet, ...writing])).toEqual({ roles: [{ source: "skill", role: "fight" }], step: 0 });
  vi.useRealTimers();
});

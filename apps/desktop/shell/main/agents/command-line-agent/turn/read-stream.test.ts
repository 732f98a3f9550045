/*
 * Feeds whole sequences of agent output through the line reader and checks three things: the
 * effect of each line, the accumulated state and the outcome of the turn. The cases cover
 * malformed lines, tool steps, usage sums and the ways in which a turn can end.
 */
import { expect, it } from "vitest";
import { applyCliLine, createCliTurnAccumulator, finishCliTurn } from "./read-stream";
import { mapCliUsage } from "./stream-usage";

/**
 * Folds the events as a live reader would, handing the accumulator of one line to the next.
 * Strings go in untouched, which allows broken JSON; other values are serialized first.
 */
function read(...events: unknown[]) {
  let accumulator = createCliTurnAccumulator();
  const effects = events.map((event) => {
    const applied = applyCliLine(accumulator, typeof event === "string" ? event : JSON.stringify(event));
    accumulator = applied.accumulator;
    return applied.effect;
  });
  return { effects, accumulator, outcome: finishCliTurn(accumulator) };
}

const nested = (step_update: object) => ({ event: "step_update", step_update });
const tool = (fields: object) => ({ type: "step_update", step_type: "tool", ...fields });

it("reads both forms of an event, and survives what is none", () => {
  const delta = { step_type: "agent_response", text_delta: "你" };
  // The init line ends in a carriage return and must still parse. Its numeric permission_mode is
  // left out of the effect because only a string is accepted. An empty array counts as an untyped
  // event, whereas the six last lines have no effect at all.
  const { effects, outcome } = read(
    nested(delta),
    { type: "step_update", ...delta },
    `${JSON.stringify({ type: "init", tools: [1, 2], permission_mode: 3, model: "m" })}\r`,
    { event: "result" },
    { event: "plan" },
    [],
    ...["null", "7", '"a"', "", "not json", '{"event":'],
  );
  expect(effects).toEqual([
    { textDelta: "你" },
    { textDelta: "你" },
    { init: { toolsCount: 2, model: "m" } },
    { unknownEvent: { type: "result (nested payload missing)" } },
    { unknownEvent: { type: "plan" } },
    { unknownEvent: { type: "(untyped)" } },
    ...Array(6).fill(undefined),
  ]);
  expect(outcome).toEqual({ kind: "no-result" });
});

it("tells tool steps apart by their state and by what is known of them", () => {
  const info = { name: "grep", output: null, other: 1 };
  // An ERROR without name or info gives nothing, and neither does a DONE with just a name, since
  // there is no result to show. QUEUED is not a state the reader reports.
  const { effects } = read(
    tool({ state: "ACTIVE" }),
    tool({ state: "ERROR" }),
    tool({ state: "ERROR", step_index: 4, tool_name: "run" }),
    tool({ state: "DONE", tool_name: "run" }),
    tool({ state: "DONE", tool_info: info }),
    tool({ state: "QUEUED", tool_info: info }),
  );
  // The null output survives because the key was present, while the key "other" is dropped.
  const known = { name: "grep", output: null };
  expect(effects).toEqual([
    { toolStepStarted: { stepIndex: -1 } },
    undefined,
    { toolStepError: { stepIndex: 4, toolName: "run" } },
    undefined,
    { toolStepResult: { stepIndex: -1, toolName: "grep", toolInfo: known } },
    undefined,
  ]);
});

it("adds up the usage of finished steps and never invents a counter", () => {
  const { accumulator } = read(
    nested({ state: "DONE", usage: { input: 10, total: 11 } }),
    nested({ state: "DONE", step_type: "tool", usage: { input: 5, output: 3, cache_read: "2" } }),
    nested({ state: "ACTIVE", usage: { input: 100 } }),
  );
  // Prompt tokens are 10 + 5 = 15; the 100 of the ACTIVE step is left out. The cache count given
  // as the string "2" is ignored, and the total stays at the reported 11 instead of being computed
  // as 18.
  expect(mapCliUsage(accumulator.stepUsageSum)).toEqual({ promptTokens: 15, completionTokens: 3, totalTokens: 11 });
  expect(read(nested({ state: "DONE", usage: {} })).accumulator.sawStepUsage).toBe(false);
});

it.each([
  [
    { status: "SUCCESS", response: "  " },
    { kind: "success", text: "ab" },
  ],
  [
    { status: "SUCCESS", response: " 全文 " },
    { kind: "success", text: " 全文 " },
  ],
  [{ status: "INTERRUPTED" }, { kind: "canceled" }],
  [{ status: "ERROR" }, { kind: "error", message: "antigravity-cli turn ended with status ERROR" }],
  [{}, { kind: "error", status: "UNKNOWN" }],
])("ends a turn by its result %j", (result, outcome) => {
  // Two pieces are streamed before each result, so a blank response falls back to "ab", while a
  // response with text is kept with its surrounding spaces.
  const deltas = ["a", "b"].map((text_delta) => nested({ step_type: "agent_response", text_delta }));
  expect(read(...deltas, { event: "result", result }).outcome).toMatchObject(outcome);
});

it("counts a success without text as an error, and lists what was denied", () => {
  // Strings and objects with a string action are listed; the object without an action and the
  // number are skipped.
  const denied_actions = ["mcp", { action: "run" }, { other: 1 }, 5];
  const { outcome, accumulator } = read({ type: "result", status: "SUCCESS", denied_actions });
  expect(outcome).toMatchObject({ kind: "error", status: "EMPTY" });
  expect(accumulator.result?.deniedActions).toEqual(["mcp", "run"]);
});

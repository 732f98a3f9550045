/*
 * Runs calls through the budget gate and the meter, and reads what the sink collected in `ledger`.
 * Gate, sink and command-line driver are state of their modules, not of a call, so the hooks put a
 * fresh sink and an allowing gate around each test. The driver is not reset here: the test that
 * expects a refusal must run before any test that installs one.
 */
import type { ResolvedModel, TextGenerationRequest } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runCliWithAttemptLedger, setCliTextDriver } from "../command-line-agent";
import { BudgetExceededError, ProtocolHttpError } from "../failures/protocol-errors";
import { generateText } from "../text-generation/generate-text";
import { setBudgetGate } from "./budget-gate";
import { withEntryUsageMetering, withLedgerCallContext, withUsageMetering } from "./meter-calls";
import { type GenerationCallRecord, setGenerationUsageSink } from "./usage-sink";

const model: ResolvedModel = {
  keyId: "k1",
  modelId: "m1",
  protocol: "antigravity-cli",
  baseUrl: "",
  apiKey: "",
  capability: "text",
};
/**
 * The blank session id counts as none, so a session can only come from the context.
 */
const request: TextGenerationRequest = {
  model: "m1",
  messages: [{ role: "user", content: "写下一章" }],
  taskType: "writer-draft",
  sessionId: "   ",
};
/**
 * Carries no total, so the ledger row must leave `totalTokens` undefined instead of working out
 * 12.
 */
const reply = { model: "m1", text: "从前", usage: { promptTokens: 10, completionTokens: 2 } };

const ledger: GenerationCallRecord[] = [];
beforeEach(() => {
  ledger.length = 0;
  setGenerationUsageSink((record) => ledger.push(record));
});
afterEach(() => {
  setGenerationUsageSink();
  setBudgetGate(() => ({ allowed: true }));
});

test("a call that succeeds leaves one row, with only the counters that the provider gave", async () => {
  const context = withLedgerCallContext({ lane: "background" as const, sessionId: " s1 " }, request);
  const result = await withUsageMetering(model, request, context, true, async ({ markFirstDelta }) => {
    markFirstDelta();
    return reply;
  });
  expect(result).toBe(reply);
  expect(ledger).toHaveLength(1);
  expect(ledger[0]).toMatchObject({
    keyId: "k1",
    taskType: "writer-draft",
    lane: "background",
    sessionId: "s1",
    callId: expect.stringMatching(/^[\da-f-]{36}$/),
    stream: true,
    success: true,
    inputTokens: 10,
    outputTokens: 2,
    totalTokens: undefined,
    firstDeltaMs: expect.any(Number),
  });
  // Neither side names a session here: the request's three spaces trim to nothing and become
  // undefined.
  expect(withLedgerCallContext({}, request)).toMatchObject({ sessionId: undefined });
});

test("a call that fails leaves its kind and fails with its own error", async () => {
  // 600 characters exceed the ledger's cap, so the row keeps 500 while the error itself stays
  // whole.
  const failure = new ProtocolHttpError("x".repeat(600), 503);
  const call = withEntryUsageMetering(model, { taskType: "image-gen" }, () => Promise.reject(failure), {
    imageCount: 4,
  });
  // The caller gets the same error object, though its message is rewritten with key and model on
  // the way out. The row was written before that, which is why its message below starts without
  // the prefix.
  await expect(call).rejects.toBe(failure);
  expect(ledger).toMatchObject([
    { success: false, errorKind: "server", errorMessage: "x".repeat(500), imageCount: 4, taskType: "image-gen" },
  ]);
  expect(ledger[0]?.firstDeltaMs).toBeUndefined();
});

test("a used-up budget refuses the call before anything is sent", async () => {
  setBudgetGate(() => ({ allowed: false, spentCny: 20, hardCapCny: 19.5 }));
  const work = vi.fn();
  await expect(withUsageMetering(model, request, {}, false, work)).rejects.toThrow(BudgetExceededError);
  expect(work).not.toHaveBeenCalled();
  expect(ledger).toMatchObject([
    {
      success: false,
      errorKind: "budget",
      latencyMs: 0,
      errorMessage: expect.stringContaining("20.00 / hard cap 19.50"),
    },
  ]);
});

test("broken bookkeeping never stops a call", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const broken = () => {
    throw new Error("database is locked");
  };
  setBudgetGate(broken);
  setGenerationUsageSink(broken);
  expect(await withUsageMetering(model, request, {}, false, async () => reply)).toBe(reply);
  // One warning comes from the gate and one from the sink.
  expect(warn).toHaveBeenCalledTimes(2);
});

test("the command-line agent refuses until it is installed, then accounts for every turn", async () => {
  // Both layers get the same call id, as the rows of one logical call share it.
  const generate = () =>
    withUsageMetering(model, request, { callId: "c1" }, false, () =>
      runCliWithAttemptLedger(model, request, { callId: "c1" }),
    );
  await expect(generate()).rejects.toThrow("command-line agent is not available");

  // The refused turn left a failure row of its own, which would shift the rows expected below.
  ledger.length = 0;
  // The 7 tokens are reported while the driver runs and become the first row. The 8 travel on the
  // error and land in the outer meter's row, written last.
  setCliTextDriver(async (_model, _request, { onMeteringAttempt }) => {
    onMeteringAttempt({ success: false, errorKind: "cli-empty-success", usage: { promptTokens: 7 }, latencyMs: 3 });
    throw Object.assign(new Error("nothing came"), { cliAttemptUsage: { promptTokens: 8 } });
  });
  await expect(generate()).rejects.toThrow("nothing came");
  expect(ledger).toMatchObject([
    { callId: "c1", errorKind: "cli-empty-success", inputTokens: 7, latencyMs: 3 },
    { callId: "c1", errorKind: "other", inputTokens: 8 },
  ]);
});

test("a time limit of the command-line agent names key and model like any other failure", async () => {
  setCliTextDriver(() => Promise.reject(new DOMException("took too long", "TimeoutError")));
  await expect(generateText(model, request)).rejects.toMatchObject({
    name: "TimeoutError",
    message: "[k1/m1] took too long",
  });
});

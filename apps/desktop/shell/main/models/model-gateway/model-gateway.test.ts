/*
 * Drives a whole gateway, from key lookup to usage records, against a local server that plays the
 * models. A test scripts the server's replies, sends a call through the gateway, and then compares
 * three things: the answer or error, the requests that the server received, and the records in the
 * ledger. Keys, ledger, server and gateway are set up afresh before each test. The usage sink and
 * the budget gate are set through the protocol library rather than on the gateway, so they have to
 * be put back after each test.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  BudgetExceededError,
  CircuitOpenError,
  FallbackChainExhaustedError,
  type GenerationCallRecord,
  ProtocolTimeoutError,
  StreamInterruptedError,
  setBudgetGate,
  setGenerationUsageSink,
} from "@tessary/model-protocols";
import type { ApiKeyEntry, ModelFallback, TextGenerationRequest } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { modelsInMemory } from "../../../../../../tests/support/models-in-memory";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createCircuitBreaker } from "./circuit-breaker";
import { createImageParts } from "./image-parts";
import { createModelGateway } from "./model-gateway";

let project: string;
let server: ModelServer;
/**
 * Tests may assign a new list after the gateway has started. The configuration is read through a
 * function at each lookup, so the next call sees the new keys.
 */
let keys: ApiKeyEntry[];
let ledger: GenerationCallRecord[];
let gateway: ReturnType<typeof startGateway>;

beforeEach(async () => {
  project = mkdtempSync(join(tmpdir(), "novel-"));
  server = await startModelServer();
  // The server must be listening by now, because `keyOf` copies its address into the key.
  keys = [keyOf("first"), keyOf("second")];
  ledger = [];
  setGenerationUsageSink((record) => ledger.push(record));
  // Refused calls are told to the console too.
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  gateway = startGateway();
});
afterEach(async () => {
  setGenerationUsageSink();
  // One test closes this gate. Left closed, it would refuse the calls of the tests that follow.
  setBudgetGate(() => ({ allowed: true }));
  vi.restoreAllMocks();
  await server.close();
  rmSync(project, { recursive: true });
});

/**
 * Makes a key with one enabled text model named after it: `first` offers `first-model`. What is
 * passed in `more` is spread last and so replaces these fields, the model list included.
 */
function keyOf(id: string, more: Partial<ApiKeyEntry> = {}): ApiKeyEntry {
  const models = [{ id: `${id}-model`, alias: id, capability: "text" as const, enabled: true }];
  return { id, name: id, protocol: "openai-compatible", baseUrl: server.address, apiKey: "secret", models, ...more };
}

/**
 * Builds the gateway with its own circuit breaker, so failures counted in one test cannot block a
 * model in the next.
 */
function startGateway() {
  const { log, entries } = createRecordedLog();
  const readModelConfig = () => ({ keys });
  const models = modelsInMemory(readModelConfig);
  const imageParts = createImageParts({
    models,
    readModelConfig,
    allowedPaths: { assertSafePath: () => undefined },
    listProjectDirs: () => [project],
    notifyRelayProgress: () => undefined,
    log,
  });
  // Stands in for the picture check: whatever file was read, the prepared bytes are those of
  // `map`, and the declared type is kept.
  imageParts.installAgentImagePartsCore((_b64, mimeType) => ({ ok: true, buffer: Buffer.from("map"), mimeType }));
  const services = createModelGateway({ models, imageParts, breaker: createCircuitBreaker(log), log });
  return { ...services, messages: () => entries.map(({ msg }) => msg) };
}

const first = { keyId: "first", modelId: "first-model" };
const second = { keyId: "second", modelId: "second-model" };
const request = (more: Partial<TextGenerationRequest> = {}): TextGenerationRequest => ({
  model: "any",
  messages: [{ role: "user", content: "写一句开头。" }],
  ...more,
});
/**
 * The models that received a request, in order. A model that was skipped or refused beforehand
 * does not show up here.
 */
const askedModels = () => server.requests.map(({ body }) => body.model);
/**
 * Despite its name this is a 400, a fault of the request itself: it neither counts towards the
 * circuit breaker nor moves a chain on. The 401 below does both.
 */
const busy = { status: 400, message: "nonsense" };
const locked = { status: 401, message: "no such key" };

describe("one model", () => {
  it("answers as the protocol does, and names nothing more", async () => {
    server.script("雨停了。");
    const answer = await gateway.handleGenerateText({ ref: first, request: request() });
    expect(answer).toMatchObject({ text: "雨停了。" });
    expect(answer).not.toHaveProperty("modelRef");
  });

  it("is left alone after five failures, before anything is sent", async () => {
    const ask = () => gateway.handleGenerateText({ ref: first, request: request() });
    // The first reply is a 400 and does not count, so it takes five 401s after it to open the
    // circuit. Calls one to six reach the server; the seventh is refused here, which is why both
    // requests and ledger stay at six.
    server.script(busy, locked, locked, locked, locked, locked);
    for (let call = 0; call < 6; call++) await expect(ask()).rejects.toThrow("[first/first-model]");
    await expect(ask()).rejects.toThrow(CircuitOpenError);
    expect(server.requests).toHaveLength(6);
    expect(ledger).toHaveLength(6);
  });

  it("answers whole where the key cannot stream", async () => {
    keys = [keyOf("first", { streamingDisabled: true })];
    server.script("雨停了。");
    const onDelta = vi.fn();
    const answer = await gateway.handleGenerateTextStream({ ref: first, request: request() }, undefined, onDelta);
    expect(answer.text).toBe("雨停了。");
    // No pieces are made up from the whole answer: a caller that shows only deltas has to use the
    // returned text as well.
    expect(onDelta).not.toHaveBeenCalled();
  });
});

describe("a chain of models", () => {
  it("moves on from a failing model, says so, and streams what the next one writes", async () => {
    // Replies depend on the model asked, not on the order of requests, so the test holds however
    // often the first model is tried.
    server.answer(({ body }) => (body.model === "first-model" ? { status: 503, message: "busy" } : "雨停了。"));
    const pieces: string[] = [];
    const switches: ModelFallback[] = [];
    const payload = {
      ref: { keyId: "default", modelId: "default" },
      request: request({ taskType: "dialogue" }),
      fallbacks: [{ ref: second }],
    };
    const answer = await gateway.handleGenerateTextStream(
      payload,
      undefined,
      ({ delta }) => pieces.push(delta),
      (fallback) => {
        switches.push(fallback);
        // A listener that throws must not end the chain: the second model's answer is still
        // expected below.
        throw new Error("the listener's own fault");
      },
    );
    // A reason is the kind of failure, a colon and the error's message. The trace, the listener
    // and the thrown summary use the same form.
    const reason = "server: HTTP 503: busy";
    // The reference asked for was `default`, but trace and switch name the model it was resolved
    // to, here `first-model`.
    expect(answer).toMatchObject({ text: "雨停了。", modelRef: second, fallbackTrace: [{ ...first, reason }] });
    expect(pieces.join("")).toBe("雨停了。");
    expect(switches).toEqual([{ from: first, to: second, reason, attempt: 1 }]);
    // One call leaves a record for each model asked, and both carry the same `callId`, by which
    // they can be put together again.
    expect(ledger).toMatchObject([
      { ...first, success: false, errorKind: "server", taskType: "dialogue" },
      { ...second, success: true, stream: true, callId: ledger[0]?.callId },
    ]);
  });

  it("gives each model the thinking that was set for it", async () => {
    const thinking = { level: "high" as const };
    // Both keys offer the same model, so a difference in the effort sent can come only from the
    // chain.
    const isO3 = [{ id: "o3", alias: "o3", capability: "text" as const, enabled: true }];
    keys = [keyOf("first", { models: isO3 }), keyOf("second", { models: isO3 })];
    const refTo = (keyId: string) => ({ keyId, modelId: "o3" });
    const ask = (fallback: object) =>
      gateway.handleGenerateText({
        ref: refTo("first"),
        request: request({ thinking }),
        fallbacks: [{ ref: refTo("second"), ...fallback }],
      });
    // Each `ask` uses up two replies: a 401 that fails the first key, then the answer of the
    // second.
    server.script(locked, "雨停了。", locked, "雨停了。");
    await ask({});
    await ask({ thinking: { level: "low" } });
    const efforts = server.requests.map(({ body }) => body.reasoning_effort);
    // The request's own thinking belongs to the first model. A fallback without a setting sends no
    // effort at all rather than inheriting `high`; one with `low` sends `low`.
    expect(efforts).toEqual(["high", undefined, "high", "low"]);
  });

  it("passes over what cannot be asked, and reports all reasons when nobody is left", async () => {
    const gone = { keyId: "gone", modelId: "gone" };
    // Five 401s open the circuit of the first model in the loop below. The sixth is meant for the
    // second model, since the first is then passed over without a request.
    server.script(...new Array(5).fill(locked), locked);
    for (let call = 0; call < 5; call++)
      await gateway.handleGenerateText({ ref: first, request: request() }).catch(() => undefined);

    const fallbacks = [{ ref: second }, { ref: gone }];
    const failure = await gateway.handleGenerateText({ ref: first, request: request(), fallbacks }).catch((e) => e);
    expect(failure).toBeInstanceOf(FallbackChainExhaustedError);
    // The three ways of being passed over are an open circuit, a refusal by the server and a
    // reference that cannot be resolved. They are listed in the order of the chain.
    expect(failure.attempts).toEqual([
      { ...first, reason: expect.stringMatching(/^circuit-open: cooldown \d+s left$/) },
      { ...second, reason: "auth: HTTP 401: no such key" },
      { ...gone, reason: "config: Model ref points to unknown key 'gone'" },
    ]);
    // Three models make two switches, as there is nobody to switch to after the last.
    expect(gateway.messages().filter((message) => String(message).includes("switching"))).toHaveLength(2);
  });

  it("stops at a failure that another model would share", async () => {
    const fallbacks = [{ ref: second }];
    server.script(busy);
    await expect(gateway.handleGenerateText({ ref: first, request: request(), fallbacks })).rejects.toThrow("nonsense");

    setBudgetGate(() => ({ allowed: false, spentCny: 20, hardCapCny: 20 }));
    const overBudget = gateway.handleGenerateText({ ref: first, request: request(), fallbacks });
    await expect(overBudget).rejects.toThrow(BudgetExceededError);
    // The list holds just the request from the first half. The exceeded budget stopped the second
    // call before either model was asked.
    expect(askedModels()).toEqual(["first-model"]);
  });

  it("never begins anew once the reader holds a piece", async () => {
    // The connection breaks after four characters, the comma included, and those have already been
    // handed on. Another model would start the text over, and the reader would hold two
    // beginnings.
    server.script({ text: "雨停了，她还站在桥上。", breakOff: { afterCharacters: 4, how: "connection-lost" } });
    const pieces: string[] = [];
    const payload = { ref: first, request: request(), fallbacks: [{ ref: second }] };
    const answer = gateway.handleGenerateTextStream(payload, undefined, ({ delta }) => pieces.push(delta));
    await expect(answer).rejects.toThrow(StreamInterruptedError);
    expect(pieces.join("")).toBe("雨停了，");
    expect(askedModels()).toEqual(["first-model"]);
  });

  it("ends when the caller gives up", async () => {
    server.script({ connection: "silent" });
    const caller = new AbortController();
    const payload = { ref: first, request: request(), fallbacks: [{ ref: second }] };
    const answer = gateway.handleGenerateText(payload, caller.signal);
    // The call must be under way before it is aborted; otherwise the test would not show that a
    // running request is ended.
    await vi.waitFor(() => expect(server.requests).toHaveLength(1));
    caller.abort();
    await expect(answer).rejects.toThrow(expect.objectContaining({ name: "AbortError" }));
    expect(server.requests).toHaveLength(1);
  });
});

// Runs once without a chain and once with one, because the gateway takes a different path for
// each. In both, the same model is asked again and the second is left alone.
it.each([{}, { fallbacks: [{ ref: second }] }])("sends refused pictures once more in words %j", async (chain) => {
  const models = [{ id: "gpt-4o", alias: "", capability: "text" as const, enabled: true }];
  keys = [keyOf("first", { models }), keyOf("second")];
  // The pointer below names no project, so the file is looked for in the listed project folders,
  // of which this is the one.
  writeFileSync(join(project, "map.png"), "map");
  server.answer(({ body }) =>
    JSON.stringify(body).includes("image_url") ? { status: 400, message: "unsupported image" } : "雨停了。",
  );
  const image = { path: "map.png", b64hash: "" };
  const messages = [{ role: "user" as const, content: [{ type: "image" as const, image }] }];
  const payload = { ref: { keyId: "first", modelId: "gpt-4o" }, request: { model: "any", messages }, ...chain };
  expect(await gateway.handleGenerateText(payload)).toMatchObject({ text: "雨停了。" });
  expect(askedModels()).toEqual(["gpt-4o", "gpt-4o"]);
  expect(server.requests[1]?.prompt).toContain("图片未识别");
  // The agent sends its whole history again, and the picture with it.
  await gateway.handleGenerateText(payload);
  // Three requests and not four: the refusal is remembered from the first call, so the picture
  // goes out as words at once.
  expect(askedModels()).toHaveLength(3);

  // Now the server refuses whatever it gets, with or without a picture, and its message must reach
  // the caller.
  server.answer(() => ({ status: 400, message: "Content Exists Risk" }));
  await expect(gateway.handleGenerateText(payload)).rejects.toThrow("Content Exists Risk");
});

it("gives up a silent model after ten minutes when nobody waits for the answer", async () => {
  // Only the timeouts are faked. Network traffic goes on as usual, so the request can still reach
  // the server.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    server.script({ connection: "silent" });
    const answer = gateway.handleGenerateText({ ref: first, request: request({ lane: "background" }) });
    // The handler is attached before the clock moves. Otherwise the rejection could arrive with
    // nobody listening and be reported as unhandled.
    const failure = answer.catch((error) => error);
    await vi.waitFor(() => expect(server.requests).toHaveLength(1));
    // 600,000 ms are the 600 s that the message names.
    vi.advanceTimersByTime(600_000);
    expect(await failure).toEqual(
      new ProtocolTimeoutError(
        "[first/first-model] background non-streaming generation exceeded its 600s total ceiling",
      ),
    );
    expect(ledger).toMatchObject([{ lane: "background", success: false }]);
  } finally {
    // Done even when an expectation fails, or later tests would wait on timeouts that do not fire.
    vi.useRealTimers();
  }
});

it("remembers that the command-line agent was asked", async () => {
  // A key of this protocol needs a path to its program and no address, so it resolves without a
  // `baseUrl`.
  keys = [keyOf("first", { protocol: "antigravity-cli", baseUrl: undefined, cliExecutable: "/bin/agy" })];
  expect(gateway.wasAntigravityCliUsed()).toBe(false);
  await expect(gateway.handleGenerateText({ ref: first, request: request() })).rejects.toThrow("command-line agent");
  // The call failed, and still it counts: use is noted once the model is resolved, before it is
  // asked.
  expect(gateway.wasAntigravityCliUsed()).toBe(true);
});

/*
 * Checks that a call moves on to a fallback model when the first one answers 503, once for a
 * single answer and once for a streamed one. Before each test a fresh server and application are
 * started, and a key with two models is saved through the window. The tests then look at the same
 * event from several sides: the answer, the usage figures, the requests that the server received,
 * and the log or the stream events.
 */
import type { AgentStreamEvent } from "@tessary/shared-contracts";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { type RunningApplication, startBuiltApplication } from "../support/built-application";
import { type ModelServer, startModelServer } from "../support/model-server";

let server: ModelServer;
let application: RunningApplication;

/** The author has two models, of which the better one is down. */
beforeEach(async () => {
  server = await startModelServer();
  // Callbacks run in reverse order, so the application is killed before the server that it talks
  // to is closed.
  onTestFinished(server.close);
  application = await startBuiltApplication();
  onTestFinished(application.kill);
  server.answer(({ body }) =>
    body.model === "writer-large" ? { status: 503 } : { text: "雨停了。", usage: { input: 400_000, output: 50_000 } },
  );

  await application.page.evaluate(async (baseUrl) => {
    // Prices are per million tokens. The fallback reports 400,000 in and 50,000 out, so the cost
    // is 0.4 × 2 + 0.05 × 8 = 1.2.
    const pricing = { inputPerMillion: 2, outputPerMillion: 8 };
    const model = (id: string) => ({ id, alias: id, capability: "text" as const, enabled: true, pricing });
    const key = { id: "key_001", name: "主力", protocol: "openai-compatible" as const, baseUrl, apiKey: "sk-secret" };
    const fallback = { keyId: key.id, modelId: "writer-small" };
    // Both models hang on the same key, so the fallback changes the model but not the address or
    // the credentials. Both tasks below share this slot.
    const writer = { keyId: key.id, modelId: "writer-large", fallbacks: [fallback] };
    await window.brimelDesktop.saveModelConfig({
      keys: [{ ...key, models: [model("writer-large"), model("writer-small")] }],
      taskModels: { "writer-draft": writer, dialogue: writer },
    });
  }, server.address);
});

test("a call that the first model cannot serve is answered by its fallback, and charged at its price", async () => {
  const { page, log } = application;
  const { answer, usage } = await page.evaluate(async () => {
    const api = window.brimelDesktop;
    // The slot is read back instead of being built again, so the call also depends on the
    // fallbacks having been saved.
    const { taskModels } = await api.loadModelConfig();
    const slot = taskModels?.["writer-draft"];
    if (!slot) throw new Error("The slot was not saved");
    const answer = await api.generateText({
      ref: { keyId: slot.keyId, modelId: slot.modelId },
      request: {
        model: slot.modelId,
        messages: [{ role: "user", content: "写一句开头。" }],
        taskType: "writer-draft",
      },
      fallbacks: slot.fallbacks?.map(({ keyId, modelId }) => ({ ref: { keyId, modelId } })),
    });
    return { answer, usage: await api.usageOverview() };
  });

  expect(answer).toMatchObject({ text: "雨停了。", modelRef: { keyId: "key_001", modelId: "writer-small" } });
  // The failed attempt counts as a call but adds neither tokens nor cost.
  expect(usage.today).toMatchObject({ calls: 2, failedCalls: 1, inputTokens: 400_000, estimatedCost: 1.2 });
  // Newest first: the fallback's success stands before the failure that led to it.
  expect(usage.recent).toMatchObject([
    { modelId: "writer-small", success: true, taskType: "writer-draft" },
    { modelId: "writer-large", success: false, errorKind: "server" },
  ]);
  // The key must reach the server in the header, yet leave no trace in the application's log.
  expect(server.requests.at(-1)?.headers.authorization).toBe("Bearer sk-secret");
  expect(log()).not.toContain("sk-secret");
});

test("the leader streams its answer from the fallback, and the author hears which model spoke", async () => {
  const { events, usage } = await application.page.evaluate(async () => {
    const api = window.brimelDesktop;
    const projectPath = await api.createProjectDirectory(undefined, "长夜");
    const { id: sessionId } = await api.createAgentSession({ agentName: "writer", projectPath });
    const events: AgentStreamEvent[] = [];
    // The listener is set before the message is sent, or early events would be lost.
    api.onAgentStreamEvent((event) => events.push(event));
    await api.streamAgentMessage({ sessionId, content: "写一句开头。" });
    return { events, usage: await api.usageOverview() };
  });

  // How the text is cut into pieces is left open; joined in order, they must give the whole
  // answer.
  const pieces = events.flatMap((event) => (event.type === "delta" ? [event.data.delta] : []));
  expect(pieces.join("")).toBe("雨停了。");
  // The array must match in length and order, so the change of model is announced once, before the
  // finished answer, and no error event may slip in.
  expect(events.filter(({ type }) => type !== "delta")).toMatchObject([
    { type: "context-usage" },
    { type: "model-fallback" },
    { type: "assistant", data: { content: "雨停了。" } },
    { type: "done", data: { status: "completed" } },
  ]);
  expect(server.requests.at(-1)?.body).toMatchObject({ model: "writer-small", stream: true });
  expect(usage.today).toMatchObject({ calls: 2, failedCalls: 1, estimatedCost: 1.2 });
});

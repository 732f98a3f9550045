import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication } from "../support/built-application";
import { startModelServer } from "../support/model-server";

test("a call that the first model cannot serve is answered by its fallback, and charged at its price", async () => {
  const server = await startModelServer();
  onTestFinished(server.close);
  const { page, kill, log } = await startBuiltApplication();
  onTestFinished(kill);
  server.answer(({ body }) =>
    body.model === "writer-large" ? { status: 503 } : { text: "雨停了。", usage: { input: 400_000, output: 50_000 } },
  );

  const { answer, usage } = await page.evaluate(async (baseUrl) => {
    const api = window.brimelDesktop;
    const pricing = { inputPerMillion: 2, outputPerMillion: 8 };
    const model = (id: string) => ({ id, alias: id, capability: "text" as const, enabled: true, pricing });
    const key = { id: "key_001", name: "主力", protocol: "openai-compatible" as const, baseUrl, apiKey: "sk-secret" };
    const fallback = { keyId: key.id, modelId: "writer-small" };
    const writer = { keyId: key.id, modelId: "writer-large", fallbacks: [fallback] };
    await api.saveModelConfig({
      keys: [{ ...key, models: [model("writer-large"), model("writer-small")] }],
      taskModels: { "writer-draft": writer },
    });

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
  }, server.address);

  expect(answer).toMatchObject({ text: "雨停了。", modelRef: { keyId: "key_001", modelId: "writer-small" } });
  expect(usage.today).toMatchObject({ calls: 2, failedCalls: 1, inputTokens: 400_000, estimatedCost: 1.2 });
  expect(usage.recent).toMatchObject([
    { modelId: "writer-small", success: true, taskType: "writer-draft" },
    { modelId: "writer-large", success: false, errorKind: "server" },
  ]);
  expect(server.requests.at(-1)?.headers.authorization).toBe("Bearer sk-secret");
  expect(log()).not.toContain("sk-secret");
});

/*
 * Runs the image tools by tool id against a local model server and a temporary project folder. A
 * call passes through the real gateway, so a test can compare what the caller gets, what the
 * server received, what lies in the folder and what the UI was told. The shared variables are
 * filled anew before each test, and the tools read the server's address and the folder through
 * them. The clock stands still, which makes file names exact.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DiscoveredModel, ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { modelsInMemory } from "../../../../../../tests/support/models-in-memory";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createCircuitBreaker } from "../../models/model-gateway/circuit-breaker";
import { createModelGateway } from "../../models/model-gateway/model-gateway";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createImageTools } from "./image-tools";

const { log } = createRecordedLog();
let server: ModelServer;
let projectDir: string;
let tools: ToolHandlers;
let told: ToolEvent[];
let abort: AbortController;

beforeEach(async () => {
  server = await startModelServer();
  projectDir = mkdtempSync(join(tmpdir(), "image-tools-"));
  told = [];
  abort = new AbortController();
  const model = (id: string, capability: DiscoveredModel["capability"]) => ({
    id,
    alias: id,
    capability,
    enabled: true,
  });
  // The text model stands first, so a choice by position instead of capability would send "writer"
  // and break the first test.
  const models = modelsInMemory(() => ({
    keys: [
      {
        id: "k",
        name: "k",
        protocol: "openai-compatible",
        baseUrl: server.address,
        apiKey: "secret",
        models: [model("writer", "text"), model("painter", "image")],
      },
    ],
  }));
  const imageParts = { resolveImageParts: async () => [], installAgentImagePartsCore: () => undefined };
  tools = createImageTools({
    modelGateway: createModelGateway({ models, imageParts, breaker: createCircuitBreaker(log), log }),
    models,
    toolEvents: { notifyUI: (event) => void told.push(event) },
  });
  // File names contain this time. As it does not move, two calls with like prompts also compete
  // for one name, which the first test needs.
  vi.spyOn(Date, "now").mockReturnValue(1_700_000_000_000);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await server.close();
  // A test may have deleted the folder itself and failed before making it again; `force` lets the
  // cleanup pass then.
  rmSync(projectDir, { recursive: true, force: true });
});

/**
 * An unknown tool id gives no reply and fails the test with that id, rather than as a puzzling
 * error later.
 */
async function call(toolId: string, params: object) {
  const reply = await tools.get(toolId)?.({ params, projectDir, sessionId: "s", abort: abort.signal });
  return reply ?? expect.fail(toolId);
}

it("has the model that paints make pictures, and saves them by what they are", async () => {
  // None of the prompt's characters is a Latin letter or digit, so its slug is a single "-". With
  // "-1-" and the time after it, the name starts with two hyphens.
  const first = join("assets", "images", "generation", "--1-1700000000000.png");
  const reply = await call("generate_image", { prompt: "雨夜灯塔" });
  expect(reply).toEqual({
    title: "generate_image: 雨夜灯塔",
    output: `已生成 1 张图片：\n${first}`,
    metadata: { paths: [first], count: 1 },
  });
  // Size and n were not given and come from the schema's defaults. "painter" is the id of the
  // resolved model, not the name that the tool puts into its request.
  expect(server.requests[0]?.body).toMatchObject({ model: "painter", prompt: "雨夜灯塔", n: 1, size: "1024x1024" });
  expect(told).toEqual([{ type: "image:created", projectPath: projectDir, paths: [first] }]);

  // Another call of the same moment must not replace what was paid for.
  await call("generate_image", { prompt: "礁石" });
  // This prompt also shrinks to "-", so both calls ask for the same name and the second must get
  // another.
  expect(readdirSync(join(projectDir, "assets/images/generation"))).toHaveLength(2);

  const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0]).toString("base64");
  // These bytes match no known opening, and the picture is expected to end as .webp.
  const unknown = Buffer.from("GIF89a").toString("base64");
  server.scriptFor("images", { raw: JSON.stringify({ data: [{ b64_json: jpeg }, { b64_json: unknown }] }) });
  // From assets/images, "../covers" leads to assets/covers, which is still inside the project. The
  // "!" becomes a hyphen, hence "the-old-light-" before "-1-".
  expect((await call("generate_image", { prompt: " The Old Light! ", n: 2, outputDir: "../covers" })).metadata).toEqual(
    {
      paths: ["the-old-light--1-1700000000000.jpg", "the-old-light--2-1700000000000.webp"].map((name) =>
        join("assets", "covers", name),
      ),
      count: 2,
    },
  );
});

it("sends the picture to change as what it is", async () => {
  const { metadata } = await call("generate_image", { prompt: "灯塔" });
  // PNG bytes under a JPG name. The list holds one path, so turning it into a string gives just
  // that path.
  writeFileSync(join(projectDir, "封面.JPG"), readFileSync(join(projectDir, String(metadata?.paths))));
  expect(await call("edit_image", { prompt: "加一场雨", imagePath: "封面.JPG" })).toMatchObject({
    output: `已编辑生成 1 张图片：\n${join("assets", "images", "edits", "edit-1700000000000-1.png")}`,
  });
  const sent = server.requests.at(-1)?.form?.get("image");
  expect(sent).toMatchObject({ type: "image/png" });
  await expect(call("edit_image", { prompt: "雨", imagePath: "没有.png" })).rejects.toThrow("未找到源图片：没有.png");
  await expect(call("edit_image", { prompt: "雨" })).rejects.toThrow("imagePath must be a string");
});

it("pays for no picture that it could not save", async () => {
  // Three steps up from assets/images leave the project. Two steps stay inside, but .git is
  // refused as a folder that is managed by others.
  const refusals = [
    [{}, "prompt must be a string"],
    [{ prompt: "雨", n: 0 }, "n must be a positive integer"],
    [{ prompt: "雨", outputDir: "../../../别处" }, "Path escapes project directory"],
    [{ prompt: "雨", outputDir: "../../.git/hooks" }, "cannot be changed as files"],
  ] as const;
  for (const [params, message] of refusals) await expect(call("generate_image", params)).rejects.toThrow(message);
  // No request and an empty folder show that the refusals come before both the payment and the
  // making of folders.
  expect(server.requests).toEqual([]);
  expect(readdirSync(projectDir)).toEqual([]);
});

it("saves nothing for a stopped run, or into a project that was deleted meanwhile", async () => {
  // `act` runs while the server handles the request, which is after the first check of the folder
  // and before the second.
  const whileItPaints = (act: () => void) =>
    server.answer(() => {
      act();
      return undefined;
    });
  whileItPaints(() => rmSync(projectDir, { recursive: true }));
  await expect(call("generate_image", { prompt: "雨" })).rejects.toThrow("Project folder not found");
  // Making the output folder recursively would bring the deleted project back, so the second check
  // has to come before it.
  expect(existsSync(projectDir)).toBe(false);

  // The first half left no folder, and without one the call would be refused before it reached the
  // server.
  mkdirSync(projectDir);
  whileItPaints(() => abort.abort(new Error("the window closed")));
  await expect(call("generate_image", { prompt: "雨" })).rejects.toThrow();
  expect(readdirSync(projectDir)).toEqual([]);
  expect(told).toEqual([]);
});

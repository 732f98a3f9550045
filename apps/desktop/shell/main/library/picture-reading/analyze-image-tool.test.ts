/*
 * Runs the image tool from its parameters to its reply, with a real folder on disk, a local server
 * for web pictures and a scripted model server behind it. The setup before each test builds the
 * whole chain anew, while the picture server is one object that listens again each time. The model
 * settings and the allowed hosts are read through closures over shared variables, so a test can
 * change them between two calls. The cases cover an answer from the model, the export by hand, the
 * reasons for having no picture, and the probe for a model's sight.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform, type MemoryPlatform } from "@tessary/desktop-host";
import type { ModelConfig } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { modelsInMemory } from "../../../../../../tests/support/models-in-memory";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createAllowedOrigins } from "../../../research-network/allowed-origins";
import { createConnections } from "../../../research-network/connections";
import { createNetFetch } from "../../../research-network/research-fetch";
import { createAnalyzeImageHandler } from "./analyze-image-tool";
import { createPictureReading } from "./picture-reading";

const ONE_PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
/**
 * In UTC, as the handler writes it.
 */
const today = new Date().toISOString().slice(0, 10);
const vision = { keyId: "eyes", modelId: "seer" };

let home: string;
let project: string;
let platform: MemoryPlatform;
let models: ModelServer;
let config: ModelConfig;
let configured: string[];
let reading: ReturnType<typeof createPictureReading>;
let analyze: (params: unknown) => Promise<{ output: string; metadata?: unknown }>;

/**
 * Each path brings about one case of the download: a redirect to a private address, a body one
 * byte over the 10 MB cap, and a type in capitals with a parameter, which has to be tidied before
 * use. Other paths have no body, with status 200 for "/empty" and 404 for the rest.
 */
const pictures = createServer((request, response) => {
  const path = request.url ?? "";
  if (path === "/away") response.writeHead(302, { location: "http://192.168.1.10/a.png" }).end();
  else if (path === "/large") response.end(Buffer.alloc(10 * 1024 * 1024 + 1));
  else if (path === "/a.png") response.writeHead(200, { "content-type": "image/PNG; q=1" }).end(ONE_PIXEL);
  else response.writeHead(path === "/empty" ? 200 : 404).end();
});

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "pictures-"));
  project = join(home, "雨夜");
  mkdirSync(project);
  writeFileSync(join(project, "地图.PNG"), ONE_PIXEL);
  platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
  models = await startModelServer();
  // Port 0 lets the system choose a free port, so the tests ask the server for its address instead
  // of knowing it.
  await new Promise<void>((resolve) => pictures.listen(0, "127.0.0.1", resolve));
  const offered = [{ id: "seer", alias: "seer", capability: "text" as const, enabled: true }];
  const key = { id: "eyes", name: "eyes", protocol: "openai-compatible" as const, baseUrl: models.address };
  config = { keys: [{ ...key, apiKey: "secret", models: offered }], visionModel: vision };
  // The picture server lies on the loopback address, which the guard would refuse if it were not
  // listed here.
  configured = ["127.0.0.1"];

  const { log } = createRecordedLog();
  // Reads the variable at each call. Passing the object itself would leave the tests that replace
  // the settings without effect.
  const readModelConfig = () => config;
  reading = createPictureReading({ ...platform, readModelConfig, models: modelsInMemory(readModelConfig), log });
  const connections = createConnections({ info: () => undefined });
  await connections.setProxy("direct");
  const researchFetchAllowlist = () => configured;
  const netFetch = createNetFetch({ connections, allowedOrigins: createAllowedOrigins(researchFetchAllowlist) });
  const handler = createAnalyzeImageHandler({ ...reading, netFetch, researchFetchAllowlist, log });
  analyze = async (params) =>
    handler({ params, projectDir: project, sessionId: "", abort: new AbortController().signal });
});
afterEach(async () => {
  pictures.close();
  // Closing alone stops new connections but lets open ones finish, and a response still under way
  // would hold the server.
  pictures.closeAllConnections();
  await models.close();
  rmSync(home, { recursive: true });
});

it("has the vision model read a picture of the project or of the web", async () => {
  const origin = `http://127.0.0.1:${(pictures.address() as AddressInfo).port}`;
  models.script("一张地图。", "");
  // With both sources given the path wins, and the spaces around it are gone from the title, the
  // source and the metadata.
  expect(await analyze({ imagePath: " 地图.PNG ", imageUrl: origin, prompt: "画了什么" })).toEqual({
    title: "analyze_image: 地图.PNG",
    output: `一张地图。\n\n---\n来源: 地图.PNG\n检索日期: ${today}`,
    metadata: { mode: "vision", source: "地图.PNG" },
  });
  // The small picture goes out with its bytes unchanged, next to the prompt.
  const sent = JSON.stringify(models.requests[0]?.body.messages);
  expect(sent).toContain("画了什么");
  expect(sent).toContain(`data:image/png;base64,${ONE_PIXEL.toString("base64")}`);

  const { output } = await analyze({ imageUrl: `${origin}/a.png`, prompt: "画了什么" });
  expect(output).toContain("（视觉模型返回了空回复）\n\n---\n来源: http://127.0.0.1");
});

it("hands the picture to the author when no model reads it, and says only what happened", async () => {
  const media = join(project, ".brimel/research-media");
  mkdirSync(media, { recursive: true });
  // Fills the folder to its limit of 50, with times that rise with the names. The export below
  // makes 51, so "0", the oldest, has to go.
  for (let file = 0; file < 50; file++) {
    writeFileSync(join(media, `${file}`), "");
    utimesSync(join(media, `${file}`), file, file);
  }
  config = { keys: [] };
  const { output, metadata } = await analyze({ imagePath: "地图.PNG", prompt: "画了什么" });
  const { images } = metadata as { images: [string] };
  expect(output).toBe(
    `视觉模型未配置。已把图片存到：\n${images[0]}\n并已复制进剪贴板（可直接粘贴）。\n请把这张图和下面的提示词丢到第三方识图应用（千问 VL / 豆包 / GPT-4o 等），把结果直接贴回对话：\n提示词：画了什么`,
  );
  expect(platform.author.copiedPictures).toEqual([readFileSync(images[0])]);
  expect(readdirSync(media)).toHaveLength(50);
  expect(readdirSync(media)).not.toContain("0");

  // A model is named but its key is missing, so resolving it fails. The reply then gives a problem
  // instead of saying that no model is configured.
  config = { keys: [], visionModel: vision };
  // With the clipboard failing too, the file is still written, and the line about the clipboard
  // drops out: the path is followed at once by the request to the author.
  platform.pictures.copyPicture = async () => {
    throw new Error("no window");
  };
  const failed = await analyze({ imagePath: "地图.PNG", prompt: "画了什么" });
  expect(failed.output).toMatch(/^视觉模型调用失败（.+）。已把图片存到：\n.+\.png\n请把这张图/);

  // The project was deleted while the model was at work.
  rmSync(project, { recursive: true });
  // Calls the analysis directly, because the tool would already stop at reading the picture from
  // the deleted project.
  const picture = { imageB64: ONE_PIXEL.toString("base64"), mimeType: "", prompt: "", projectDir: project };
  expect(await reading.runVisionAnalysis(picture)).toMatchObject({
    mode: "vision",
    text: expect.stringContaining("手动导出失败"),
  });
  // The failed export must not bring the deleted project folder back.
  expect(readdirSync(home)).not.toContain("雨夜");
});

it("says why it got no picture", async () => {
  const origin = `http://127.0.0.1:${(pictures.address() as AddressInfo).port}`;
  for (const name of ["empty.png", "large.png"]) writeFileSync(join(project, name), "");
  // Makes the file one byte larger than the cap of 10 * 1024 * 1024 = 10485760 without writing its
  // content.
  truncateSync(join(project, "large.png"), 10_485_761);
  writeFileSync(join(project, "shot.bmp"), "BM");
  // The two private addresses end differently. One given directly is refused before the request
  // and gets the note on the security policy, while one reached by a redirect fails inside the
  // download and is reported as a failed download.
  const problems: [source: object, output: string | RegExp][] = [
    [{ imagePath: "httpdocs/a.png" }, /^图片文件不存在或不是普通文件：httpdocs\/a\.png\n.*请确认 URL 可达。$/],
    [{ imagePath: "empty.png" }, /^图片文件为空：empty\.png\n.*请确认文件路径正确（项目内相对路径）。$/],
    [{ imagePath: "large.png" }, /^图片过大（10485761 字节，超过 10485760 上限）。请压缩或裁剪后重试。/],
    [{ imagePath: "shot.bmp" }, /^图片预处理失败：无法识别图片格式（仅支持 jpeg\/png\/gif\/webp），无法进行视觉分析。/],
    [{ imageUrl: `${origin}/none` }, /^下载图片失败：HTTP 404。/],
    [{ imageUrl: `${origin}/empty` }, /^下载的图片为空（0 字节）。/],
    [{ imageUrl: `${origin}/large` }, /^下载图片失败：响应体过大.*可先 web_search/],
    [{ imageUrl: `${origin}/away` }, /^下载图片失败：.*目标 IP 192\.168\.1\.10 是私网/],
    [{ imageUrl: "http://192.168.1.10/a.png" }, /^目标 IP 192\.168\.1\.10 是私网.*\n（安全策略：/],
    [{}, /^参数无效/],
  ];
  for (const [source, output] of problems)
    expect((await analyze({ ...source, prompt: "画了什么" })).output).toMatch(output);
  // A path that leaves the project is no reply for the model: the call itself rejects.
  await expect(analyze({ imagePath: "../a.png", prompt: "画了什么" })).rejects.toThrow("Path escapes project");
  // Each case ended before the vision model was asked.
  expect(models.requests).toEqual([]);
});

it("finds out whether a model sees pictures at all", async () => {
  // These serve the first three probes in order. The fourth finds no answer left and fails while
  // generating, and the fifth names an unknown key and fails before any request.
  models.script("图中是“闭”字。", "我".repeat(100), " ");
  expect(await reading.canaryProbeVision(vision)).toEqual({ ok: true, answer: "图中是“闭”字。" });
  // The message quotes at most 80 characters of the answer, so 100 come back as 80, and an answer
  // of blanks is shown as "(空)".
  const blind = (answer: string) => ({
    ok: false,
    reason: "silent-strip",
    message: expect.stringContaining(`模型回复「${answer}」不包含图中的「闭」`),
  });
  expect(await reading.canaryProbeVision(vision)).toEqual(blind("我".repeat(80)));
  expect(await reading.canaryProbeVision(vision)).toEqual(blind("(空)"));
  expect(await reading.canaryProbeVision(vision)).toMatchObject({ reason: "generate-failed" });
  expect(await reading.canaryProbeVision({ ...vision, keyId: "lost" })).toMatchObject({ reason: "resolve-failed" });
});

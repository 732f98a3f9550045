/*
 * Runs the replacement of pictures against real files in a temporary folder and a local model
 * server, with only the preparing of images faked. Each test sends a conversation through
 * `resolveImageParts` and looks at what stands in place of the pictures. Three records show the
 * work behind it: `prepared` for pictures read and prepared, `progress` for the notices to the
 * page, and the requests that the server received. All of them start empty before each test, so
 * counts hold for one test alone.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type {
  ConversationMessage,
  ImagePointer,
  ImageRelayProgress,
  ModelConfig,
  ResolvedModel,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { modelsInMemory } from "../../../../../../tests/support/models-in-memory";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createImageParts } from "./image-parts";

let home: string;
let server: ModelServer;
let config: ModelConfig;
let imageParts: ReturnType<typeof createImageParts>;
let progress: ImageRelayProgress[];
let prepared: string[];
let log: ReturnType<typeof createRecordedLog>;

const PATH = "inbox/images/map.png";

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "images-"));
  server = await startModelServer();
  const models = [{ id: "seer", alias: "seer", capability: "text" as const, enabled: true }];
  const key = { id: "eyes", name: "eyes", protocol: "openai-compatible" as const, baseUrl: server.address };
  // Tests replace this object to change the settings; the reader below looks it up anew at each
  // call.
  config = { keys: [{ ...key, apiKey: "secret", models }], visionModel: { keyId: "eyes", modelId: "seer" } };
  progress = [];
  prepared = [];
  log = createRecordedLog();
  const readModelConfig = () => config;
  const allowedPaths = createAllowedPaths(home);
  // Only this project is opened, though both are listed for the search. The test of unopened
  // folders rests on that difference.
  allowedPaths.allowPath(projectDir("雨夜"));
  imageParts = createImageParts({
    readModelConfig,
    models: modelsInMemory(readModelConfig),
    allowedPaths,
    listProjectDirs: () => [projectDir("雨夜"), projectDir("断桥")],
    notifyRelayProgress: (step) => progress.push(step),
    log: log.log,
  });
  // Answers with other bytes and another type than it was given, so that a prepared picture can be
  // told from the file on disk. The content "no picture" stands for a file that cannot be
  // prepared.
  imageParts.installAgentImagePartsCore((b64, mimeType) => {
    const text = Buffer.from(b64, "base64").toString();
    prepared.push(`${text} ${mimeType}`);
    if (text === "no picture") return { ok: false, reason: "无法识别图片格式" };
    return { ok: true, buffer: Buffer.from(`small ${text}`), mimeType: "image/jpeg" };
  });
  savePicture("雨夜", "map");
});
afterEach(async () => {
  await server.close();
  rmSync(home, { recursive: true });
});

const projectDir = (name: string) => join(home, name);

/**
 * The content is plain text, which is enough because nothing here decodes an image.
 */
function savePicture(project: string, content: string, path = PATH) {
  mkdirSync(join(projectDir(project), "inbox/images"), { recursive: true });
  writeFileSync(join(projectDir(project), path), content);
}

const hashOf = (content: string) => createHash("sha256").update(content).digest("hex");
/**
 * By default the hash fits the picture saved before each test; a test overrides it to look for
 * another one or for none.
 */
const pointer = (more: Partial<ImagePointer> = {}): ImagePointer => ({ path: PATH, b64hash: hashOf("map"), ...more });
const asking = (...images: ImagePointer[]): ConversationMessage[] => [
  { role: "system", content: "你是编辑。" },
  {
    role: "user",
    content: [{ type: "text", text: "看图" }, ...images.map((image) => ({ type: "image" as const, image }))],
  },
];

/**
 * Differs from `seeing` in the vision flag alone, which decides between bytes and words.
 */
const blind = { keyId: "eyes", modelId: "writer" } as ResolvedModel;
const seeing: ResolvedModel = { ...blind, vision: true };
/** What stands in the place of the pictures. */
const shown = async (model: ResolvedModel, ...images: ImagePointer[]) => {
  // Skips the system message, and the slice then drops the text part in front of the pictures.
  const [, user] = await imageParts.resolveImageParts(asking(...images), model);
  return Array.isArray(user?.content) ? user.content.slice(1) : [];
};
const notice = (reason: string) => ({ type: "text", text: `[图片未识别：${reason}。请提示用户。]` });

it("leaves a conversation alone that has nothing to replace", async () => {
  const image = { b64Json: "AAAA", mimeType: "image/png" };
  const messages: ConversationMessage[] = [{ role: "user", content: [{ type: "image", image }] }];
  // Checks identity, not equality: `askWithPictures` takes the very same list as the sign that no
  // picture was replaced.
  expect(await imageParts.resolveImageParts(messages, blind)).toBe(messages);
});

it("gives a model that sees the prepared picture, and reads a known one no second time", async () => {
  const image = { b64Json: Buffer.from("small map").toString("base64"), mimeType: "image/jpeg" };
  // The expected image is the prepared one, "small map" as JPEG, and the single entry in
  // `prepared` shows that the second call reused it.
  expect(await shown(seeing, pointer())).toEqual([{ type: "image", image }]);
  expect(await shown(seeing, pointer())).toEqual([{ type: "image", image }]);
  expect(prepared).toEqual(["map image/png"]);
});

describe("for a model that cannot see", () => {
  it("has each picture described once", async () => {
    server.script(" 一张旧地图。 ");
    const description = { type: "text", text: "[图片转述] 一张旧地图。" };
    // Both pointers have the same name, so the second takes the replacement made for the first
    // within this call.
    expect(await shown(blind, pointer(), pointer())).toEqual([description, description]);
    // A pointer without a hash still comes to the kept description, which is stored under the hash
    // of the picture.
    expect(await shown(blind, pointer({ b64hash: "" }))).toEqual([description]);
    expect(server.requests).toHaveLength(1);
    // One notice before the description and one after it. The total counts both pointers, yet the
    // second needs no model call and so sends no notice.
    expect(progress).toEqual([
      { current: 1, total: 2 },
      { current: 1, total: 2 },
    ]);
  });

  it("says why there is no description, and tries again the next time", async () => {
    // The blank first reply is a failure. Only descriptions are kept from one call to the next,
    // not notices, so the second call asks the model again and gets the second reply.
    server.script(" ", "一张旧地图。");
    expect(await shown(blind, pointer())).toEqual([notice("识图转述失败，识图模型返回了空回复")]);
    expect(await shown(blind, pointer())).toEqual([{ type: "text", text: "[图片转述] 一张旧地图。" }]);

    // A new picture is needed here: the kept description of the old one would be answered without
    // looking at the settings.
    savePicture("雨夜", "other");
    config = { keys: config.keys };
    expect(await shown(blind, pointer({ b64hash: hashOf("other") }))).toEqual([
      notice("未配置识图模型，可在设置「研究与视觉」配置"),
    ]);
  });
});

describe("a pointer", () => {
  it("finds its picture by the hash, else the first of that name", async () => {
    savePicture("断桥", "bridge");
    // The file in the first project has the same name but another hash, so the search goes on to
    // the second. Upper case shows that the hash is compared without regard to case.
    await shown(seeing, pointer({ b64hash: hashOf("bridge").toUpperCase() }));
    expect(prepared).toEqual(["bridge image/png"]);
    expect(log.entries).toEqual([]);
    // No file has this hash, so the first one found is used and the log tells that there were two
    // candidates.
    await shown(seeing, pointer({ b64hash: hashOf("lost") }));
    expect(prepared).toEqual(["bridge image/png", "map image/png"]);
    expect(log.entries).toMatchObject([{ relPath: PATH, candidates: 2 }]);
  });

  it.each([
    [
      "a file outside the project",
      { path: "../secret.png" },
      "图片读取失败，图片路径不合法或越出项目（../secret.png）",
    ],
    ["a missing file", { path: "inbox/images/none.png" }, "图片读取失败，未找到图片文件（inbox/images/none.png）"],
    ["a file that is no picture", { path: "inbox/images/notes.txt" }, "图片处理失败，无法识别图片格式"],
  ])("to %s becomes a notice", async (_, where, reason) => {
    savePicture("雨夜", "no picture", "inbox/images/notes.txt");
    const projectPath = projectDir("雨夜");
    // The same path is tried twice, once searched for in the listed projects and once in a named
    // project, and both ways must give the same reason.
    expect(await shown(seeing, pointer(where), pointer({ ...where, projectPath }))).toEqual([
      notice(reason),
      notice(reason),
    ]);
  });

  it("opens no folder that the author has not opened", async () => {
    // The file exists and its hash fits, so the folder alone is the ground for the refusal. The
    // same picture in the opened project is not used in its place.
    savePicture("断桥", "map");
    const projectPath = projectDir("断桥");
    expect(await shown(seeing, pointer({ projectPath }))).toEqual([
      notice(`图片读取失败，图片路径不合法或越出项目（${PATH}）`),
    ]);
    expect(prepared).toEqual([]);
  });

  it("that is damaged becomes a notice too", async () => {
    // Parsed from text to get past the type check, as a stored session could hold such a value. A
    // path that is no text leaves no pointer to follow.
    const damaged: ImagePointer = JSON.parse('{"path": 7}');
    expect(await shown(seeing, damaged)).toEqual([notice("图片消息格式异常")]);
  });
});

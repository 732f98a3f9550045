/*
 * Answers a tool call that asks about one picture, taken from the project or from the web. The
 * parameters are tidied first, then the bytes are fetched under a size cap and handed as base64 to
 * the vision analysis, whose outcome is turned into text for the model and metadata. Expected
 * failures travel as exceptions up to the handler, which makes replies of them, and anything else
 * is thrown on. The declared image type is only passed along here.
 */
import { readFile, stat } from "node:fs/promises";
import { extname, resolve } from "node:path";
import { cutText, errorMessage, recordOf, trimmed } from "@tessary/shared-contracts";
import { readBodyWithCap } from "../../../research-network/capped-body";
import { assertPublicHttpUrl } from "../../../research-network/public-address";
import { SsrfBlockedError } from "../../../research-network/research-errors";
import type { NetFetch } from "../../../research-network/research-fetch";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject } from "../../ground/path-safety/containment";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import type { RunVisionAnalysis, VisionOutcome } from "./read-picture";

/**
 * Holds for files and downloads alike. A picture of exactly this size still passes.
 */
const MAX_BYTES = 10 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 30_000;

/**
 * Keys are in lower case, so an extension has to be lowered before it is looked up. One that is
 * not listed counts as undeclared, not as an error.
 */
const MIME_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};

export interface AnalyzeImageNeeds {
  runVisionAnalysis: RunVisionAnalysis;
  netFetch: NetFetch;
  /** The hosts that may be reached wherever they lie. */
  researchFetchAllowlist: () => readonly string[];
  log: Logger;
}

interface FoundPicture {
  bytes: Buffer;
  /** As declared; empty for one that says nothing. */
  mimeType: string;
}

/** Tells the model why there is no picture. */
class NoPictureError extends Error {
  override readonly name = "NoPictureError";

  /**
   * The details end up in the metadata of the reply, beside the message.
   */
  constructor(
    message: string,
    readonly details: { bytes?: number; status?: number } = {},
  ) {
    super(message);
  }
}

export function createAnalyzeImageHandler(needs: AnalyzeImageNeeds): ToolHandler {
  return async ({ params, projectDir, abort }) => {
    const { imagePath, imageUrl, prompt } = coerceAnalyzeImageParams(params);
    // The path goes first, so a URL given along with it is ignored.
    const source = imagePath || imageUrl;
    if (!prompt || !source) return invalidParams();
    try {
      const { bytes, mimeType } = imagePath
        ? await readProjectPicture(projectDir, imagePath)
        : await downloadPicture(imageUrl, needs, abort);
      const picture = { imageB64: bytes.toString("base64"), mimeType, prompt, projectDir };
      return outcomeReply(source, await analyze(picture, source, needs));
    } catch (error) {
      // Refusals arrive here from the checks made outside the request. One raised within the
      // request has already become a NoPictureError.
      if (error instanceof SsrfBlockedError) return blockedReply(error);
      if (error instanceof NoPictureError) return failureReply(source, error);
      // This includes a path that leads out of the project, which so fails the call instead of
      // becoming a reply.
      throw error;
    }
  };
}

function coerceAnalyzeImageParams(params: unknown) {
  // Parameters that are no record count as an empty one and end in the reply for invalid
  // parameters.
  const given = recordOf(params) ?? {};
  return { imagePath: trimmed(given.imagePath), imageUrl: trimmed(given.imageUrl), prompt: trimmed(given.prompt) };
}

/** Throws for a path that leads out of the project. */
async function readProjectPicture(projectDir: string, imagePath: string): Promise<FoundPicture> {
  const path = resolve(projectDir, imagePath);
  // Comes before the first access to the disk, so that nothing outside the project is even looked
  // at.
  assertWithinProject(projectDir, path);
  // A file that cannot be examined is treated like a missing one, and a folder gets the same
  // message.
  const file = await stat(path).catch(() => undefined);
  if (!file?.isFile()) throw new NoPictureError(`图片文件不存在或不是普通文件：${imagePath}`);
  // Checked before reading, so that a huge file is never loaded into memory.
  if (file.size > MAX_BYTES) {
    const problem = `图片过大（${file.size} 字节，超过 ${MAX_BYTES} 上限）。请压缩或裁剪后重试。`;
    throw new NoPictureError(problem, { bytes: file.size });
  }
  const bytes = await readFile(path).catch((error: unknown) => {
    throw new NoPictureError(`读取图片失败：${errorMessage(error)}`);
  });
  // Looks at what was really read, since the file may have changed after its size was taken.
  if (bytes.length === 0) throw new NoPictureError(`图片文件为空：${imagePath}`);
  return { bytes, mimeType: MIME_TYPES[extname(path).toLowerCase()] ?? "" };
}

async function downloadPicture(
  url: string,
  { netFetch, researchFetchAllowlist }: AnalyzeImageNeeds,
  signal: AbortSignal,
): Promise<FoundPicture> {
  // Read once for each download, so the first check, the request and the check of the final
  // address go by the same list.
  const allowlist = researchFetchAllowlist();
  const guard = (address: string) => assertPublicHttpUrl(address, allowlist);
  // Asked here as well, for a plain answer: within the request, a refusal is one of many failures.
  await guard(url);
  const download = async () => {
    const response = await netFetch(url, {}, { signal, guard, timeoutMs: DOWNLOAD_TIMEOUT_MS });
    // Reading the body belongs to the download, so a body over the cap or a broken connection is
    // reported in the same way as a failed request.
    return { response, bytes: await readBodyWithCap(response, MAX_BYTES, url) };
  };
  const { response, bytes } = await download().catch((error: unknown) => {
    const advice = "可先 web_search 找到可用来源，或请用户把图保存进项目后用 imagePath。";
    throw new NoPictureError(`下载图片失败：${errorMessage(error)}。${advice}`);
  });
  const { ok, status } = response;
  if (!ok) throw new NoPictureError(`下载图片失败：HTTP ${status}。`, { status });
  // After a redirect the answer comes from another address than the one checked above. This check
  // stands outside the download's catch, so its refusal keeps its own type.
  if (response.url !== url) await guard(response.url);
  if (bytes.length === 0) throw new NoPictureError("下载的图片为空（0 字节）。");
  // Drops parameters and capitals: "image/PNG; q=1" becomes "image/png". A type such as
  // "text/html" becomes empty, and the picture is not refused for it.
  const [mimeType = ""] = (response.headers.get("content-type") ?? "").split(";");
  const declared = mimeType.trim().toLowerCase();
  return { bytes, mimeType: declared.startsWith("image/") ? declared : "" };
}

async function analyze(
  picture: Parameters<RunVisionAnalysis>[0],
  source: string,
  { runVisionAnalysis, log }: AnalyzeImageNeeds,
): Promise<VisionOutcome> {
  try {
    // The await matters: without it a rejection would pass by the catch below.
    return await runVisionAnalysis(picture);
  } catch (error) {
    log.warn({ err: errorMessage(error), source }, "analyze_image: unexpected kernel failure");
    throw new NoPictureError(`视觉分析失败：${errorMessage(error)}`);
  }
}

const titleOf = (source: string): string => `analyze_image: ${cutText(source, 40, "")}`;

function outcomeReply(source: string, outcome: VisionOutcome): ToolReply {
  const title = titleOf(source);
  if (outcome.mode === "vision") {
    const today = new Date().toISOString().slice(0, 10);
    // The source and the date, in UTC, follow the answer, so that they stay with it in the
    // conversation.
    const output = [outcome.text, "", "---", `来源: ${source}`, `检索日期: ${today}`].join("\n");
    return { title, output, metadata: { mode: "vision", source } };
  }
  // A missing problem means that no model is configured, and a present one that the configured
  // model failed. The first line of the reply depends on it.
  const { images, suggestedPrompt, isCopied, problem } = outcome;
  const output = [
    `${problem === undefined ? "视觉模型未配置。" : `视觉模型调用失败（${problem}）。`}已把图片存到：`,
    ...images,
    ...(isCopied ? ["并已复制进剪贴板（可直接粘贴）。"] : []),
    "请把这张图和下面的提示词丢到第三方识图应用（千问 VL / 豆包 / GPT-4o 等），把结果直接贴回对话：",
    `提示词：${suggestedPrompt || "（请描述这张图片的内容）"}`,
  ].join("\n");
  return { title, output, metadata: { mode: "manual", source, images, suggestedPrompt } };
}

function failureReply(source: string, { message, details }: NoPictureError): ToolReply {
  const advice = source.startsWith("http") ? "请确认 URL 可达。" : "请确认文件路径正确（项目内相对路径）。";
  const output = `${message}\n支持的图片格式：jpeg / png / gif / webp。${advice}`;
  // Adds the status or the size in bytes where the failure carries one.
  return { title: titleOf(source), output, metadata: { error: message, source, ...details } };
}

function blockedReply({ message, url }: SsrfBlockedError): ToolReply {
  const output = `${message}\n（安全策略：仅允许公网 http/https 地址；如需访问本地服务，请在设置「研究与视觉」中把它配置为研究端点。）`;
  return { title: titleOf(url), output, metadata: { url, blocked: true } };
}

function invalidParams(): ToolReply {
  const output =
    "参数无效，请提供 prompt（分析指令，如「识别图中文字」/「描述画面内容」/「提取图中设定信息」）和图片来源二选一：imagePath（项目内相对路径）或 imageUrl（公网 http/https 地址）。";
  return { title: "analyze_image", output, metadata: { error: "invalid-params" } };
}

import { generateText } from "@tessary/model-protocols";
import { errorMessage, type GenerationPart, type ModelConfig } from "@tessary/shared-contracts";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import { exportPicture, type ManualExportNeeds } from "./manual-export";
import type { PreparedImage, PrepareVisionImage } from "./prepare-picture";

export interface ReadPictureNeeds extends ManualExportNeeds {
  prepareVisionImage: PrepareVisionImage;
  readModelConfig: () => ModelConfig;
  models: Pick<ModelResolution, "resolveModelToCall">;
}

export interface PictureToRead {
  imageB64: string;
  /** As declared; may be empty. */
  mimeType: string;
  /** What to look for. */
  prompt: string;
  projectDir: string;
}

export type VisionOutcome =
  /** The model's answer, or why there is none. */
  | { mode: "vision"; text: string }
  /** The author has to show the picture to a vision program. */
  | {
      mode: "manual";
      images: string[];
      suggestedPrompt: string;
      isCopied: boolean;
      /** Why the configured model did not answer; missing when none is configured. */
      problem?: string;
    };

export type RunVisionAnalysis = (picture: PictureToRead) => Promise<VisionOutcome>;

/**
 * Has the author's vision model read a picture. No other model is tried: many endpoints drop pictures silently, and the
 * model behind them makes an answer up.
 */
export function createVisionAnalysis(needs: ReadPictureNeeds): RunVisionAnalysis {
  const { prepareVisionImage, log } = needs;
  return async ({ imageB64, mimeType, prompt, projectDir }) => {
    const image = await prepareVisionImage(imageB64, mimeType).catch(
      (error: unknown): PreparedImage => ({ ok: false, reason: errorMessage(error) }),
    );
    if (!image.ok) return { mode: "vision", text: `图片预处理失败：${image.reason}，无法进行视觉分析。` };
    if (image.note) log.warn({ note: image.note }, "visionAnalysis: image payload adjusted");

    const answer = await askVisionModel(image, prompt, needs);
    if (answer && "text" in answer) return { mode: "vision", text: answer.text || "（视觉模型返回了空回复）" };
    const problem = answer?.problem;
    try {
      const { path, isCopied } = await exportPicture(image.buffer, projectDir, needs);
      return { mode: "manual", images: [path], suggestedPrompt: prompt, isCopied, problem };
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "visionAnalysis: manual export failed");
      const cause = problem === undefined ? "视觉模型未配置" : `视觉模型调用失败（${problem}）`;
      return { mode: "vision", text: `图片无法分析：${cause}且手动导出失败（${errorMessage(error)}）。` };
    }
  };
}

/** Nothing when no vision model is configured. */
async function askVisionModel(
  { buffer, mimeType }: Extract<PreparedImage, { ok: true }>,
  prompt: string,
  { readModelConfig, models, log }: ReadPictureNeeds,
): Promise<{ text: string } | { problem: string } | undefined> {
  let step = "visionModel resolve failed";
  try {
    const { visionModel } = readModelConfig();
    if (!visionModel) return undefined;
    const model = await models.resolveModelToCall(visionModel);
    step = "vision generation failed";
    const image = { b64Json: Buffer.from(buffer).toString("base64"), mimeType };
    const content: GenerationPart[] = [
      ...(prompt ? [{ type: "text" as const, text: prompt }] : []),
      { type: "image", image },
    ];
    const messages = [{ role: "user" as const, content }];
    return await generateText(model, { model: model.modelId, taskType: "vision-analysis", messages });
  } catch (error) {
    log.warn({ err: errorMessage(error) }, `visionAnalysis: ${step} — degrading to manual`);
    return { problem: errorMessage(error) };
  }
}

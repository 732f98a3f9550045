/*
 * Turns a picture into text with a single call to the configured vision model. It reads the
 * configuration, resolves the model and generates, in that order, and a failure in one of these
 * steps comes back as a problem in words instead of being thrown. The first two steps have a catch
 * of their own, so that their message names what failed.
 */
import { generateText, signalWithTimeout } from "@tessary/model-protocols";
import type { ImageInput, ModelConfig, ResolvedModel } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { ModelResolution } from "./resolve-model";

const IMAGE_RELAY_PROMPT =
  "详细描述这张图片的全部信息：图中文字逐字转录、画面内容、构图与风格特征。只依据图中所见，不得编造。";
const IMAGE_RELAY_CEILING_MS = 600_000;

export interface ImageDescriptionNeeds {
  readModelConfig: () => ModelConfig;
  models: Pick<ModelResolution, "resolveModelToCall">;
}

export type ImageDescription = { description: string } | { problem: string } | "not-configured";

/** Has the model that the author chose for pictures put one into words, for models that cannot see. */
export async function relayImageDescription(
  image: ImageInput,
  { readModelConfig, models }: ImageDescriptionNeeds,
  signal?: AbortSignal,
): Promise<ImageDescription> {
  if (signal?.aborted) return { problem: "生成已取消" };
  let config: ModelConfig;
  try {
    config = readModelConfig();
  } catch (error) {
    return { problem: `读取模型配置失败（${errorMessage(error)}）` };
  }
  // No choice is kept apart from a problem, because the caller words it as a hint to the settings.
  if (!config.visionModel) return "not-configured";
  let model: ResolvedModel;
  try {
    model = await models.resolveModelToCall(config.visionModel);
  } catch (error) {
    return { problem: `识图模型配置无法解析（${errorMessage(error)}）` };
  }

  // Ten minutes at most for the whole generation, on top of the caller's own signal.
  const ceiling = signalWithTimeout(
    signal,
    IMAGE_RELAY_CEILING_MS,
    "image relay generation exceeded its total ceiling",
  );
  const content = [
    { type: "text" as const, text: IMAGE_RELAY_PROMPT },
    { type: "image" as const, image },
  ];
  try {
    const request = { model: model.modelId, taskType: "vision-relay", messages: [{ role: "user" as const, content }] };
    const { text } = await generateText(model, request, { signal: ceiling });
    // A reply of blanks alone counts as a problem, so the caller does not keep it as a
    // description.
    return text.trim() ? { description: text.trim() } : { problem: "识图模型返回了空回复" };
  } catch (error) {
    return { problem: errorMessage(error) };
  }
}

/*
 * Sends a fixed picture of one Chinese character to a model and judges by the reply whether the
 * picture reached it. The model reference is resolved first and the model called second. Each of
 * these two steps has its own try block, so a failure comes back as a result that names the step.
 */
import { generateText } from "@tessary/model-protocols";
import {
  cutText,
  errorMessage,
  type ModelRef,
  type ResolvedModel,
  type VisionCanaryReply,
} from "@tessary/shared-contracts";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import { CANARY_IMAGE_B64 } from "./probe-picture";

const CANARY_EXPECTED_CHAR = "闭";
const CANARY_PROMPT = "这张小图里写了一个汉字，请只回答那个字本身。";

/** Finds out whether a model really gets the pictures that it is sent. Never throws. */
export async function canaryProbeVision(
  ref: ModelRef,
  models: Pick<ModelResolution, "resolveModelToCall">,
): Promise<VisionCanaryReply> {
  let model: ResolvedModel;
  try {
    model = await models.resolveModelToCall(ref);
  } catch (error) {
    return { ok: false, reason: "resolve-failed", message: `无法解析视觉模型配置：${errorMessage(error)}` };
  }
  let answer: string;
  try {
    const content = [
      { type: "text" as const, text: CANARY_PROMPT },
      { type: "image" as const, image: { b64Json: CANARY_IMAGE_B64, mimeType: "image/png" } },
    ];
    const { text } = await generateText(model, { model: model.modelId, messages: [{ role: "user", content }] });
    answer = text.trim();
  } catch (error) {
    return { ok: false, reason: "generate-failed", message: `视觉探针调用失败：${errorMessage(error)}` };
  }
  // A reply that wraps the character in a sentence passes too, such as "图中是闭。".
  if (answer.includes(CANARY_EXPECTED_CHAR)) return { ok: true, answer };
  // A blank reply was trimmed to "", so the message shows "(空)" instead.
  const shown = cutText(answer, 80, "") || "(空)";
  const message = `视觉探针未通过：模型回复「${shown}」不包含图中的「${CANARY_EXPECTED_CHAR}」——该端点很可能静默剥离了图片（剥图=幻觉风险），请更换视觉模型或改用手动模式。`;
  return { ok: false, reason: "silent-strip", message };
}

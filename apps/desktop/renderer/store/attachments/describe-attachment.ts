import {
  type BrimelDesktop,
  characterBoundary,
  type ModelRef,
  type RedactedModelConfig,
  withinTime,
} from "@tessary/shared-contracts";
import { createSlots } from "./slots";

/** UTF-16 units of a document that its description looks at. */
const INPUT_MAX_CHARS = 8000;
const TIMEOUT_MS = 10_000;
/** From this share of replacement characters on, a text was read in the wrong encoding. */
const REPLACED_RATIO = 0.03;
const PROMPT = "依据以下文件内容，用一句话说明这是什么材料、涵盖什么（不超过 50 字）。只依据内容，不得编造。\n\n";

/** Of the whole window, also counting requests that nobody waits for any more. */
const slots = createSlots(2);

export function shouldSkipAttachmentDescription(content: string): boolean {
  const text = content.slice(0, INPUT_MAX_CHARS);
  return text !== "" && text.split("\uFFFD").length - 1 >= text.length * REPLACED_RATIO;
}

export function dialogueModelRefFromConfig({ taskModels }: Pick<RedactedModelConfig, "taskModels">): ModelRef {
  const { keyId, modelId } = taskModels?.dialogue ?? {};
  return keyId && modelId ? { keyId, modelId } : { keyId: "default", modelId: "default" };
}

/** One sentence on what the document is. Nothing when the model fails or takes too long. */
export async function generateAttachmentDescription(
  desktop: BrimelDesktop,
  { modelRef, content }: { modelRef: ModelRef; content: string },
): Promise<string | undefined> {
  const text = content.slice(0, characterBoundary(content, INPUT_MAX_CHARS)).trim();
  if (!text) return undefined;
  await slots.take();
  const answering = ask(desktop, modelRef, PROMPT + text).finally(slots.release);
  const description = await withinTime(answering, TIMEOUT_MS, () => "");
  return description || undefined;
}

async function ask(desktop: BrimelDesktop, ref: ModelRef, content: string): Promise<string> {
  try {
    const request = { model: ref.modelId, messages: [{ role: "user" as const, content }] };
    return (await desktop.generateText({ ref, request })).text.trim();
  } catch (error) {
    console.warn("[attachment] not described:", error);
    return "";
  }
}

import {
  type ConversationMessage,
  errorMessage,
  type GenerationMessage,
  type GenerationPart,
  type ImagePointer,
  type ImageRelayProgress,
  isFilledText,
  isRecord,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import { type ImageDescriptionNeeds, relayImageDescription } from "./describe-image";
import {
  createPreparedPictures,
  type PreparedPicture,
  type PreparedPicturesNeeds,
  type PrepareImage,
  pointerName,
} from "./prepared-pictures";
import { createRecentValues } from "./recent-values";

export interface ImagePartsNeeds extends ImageDescriptionNeeds, PreparedPicturesNeeds {
  notifyRelayProgress: (progress: ImageRelayProgress) => void;
}

export type ImageParts = ReturnType<typeof createImageParts>;

/** In characters. Each takes a model call to make, so they outlast the pictures by far. */
const KEPT_DESCRIPTIONS = 16 * 1024 * 1024;

const NOT_CONFIGURED_REASON = "未配置识图模型，可在设置「研究与视觉」配置";

/**
 * Gives every model the pictures of a conversation in the form that it can take: as bytes, or in words. A picture that
 * cannot be had becomes a notice, from which the model tells the author.
 */
export function createImageParts(needs: ImagePartsNeeds) {
  const descriptions = createRecentValues<string>(KEPT_DESCRIPTIONS, (text) => text.length);
  let pictures: ReturnType<typeof createPreparedPictures> | undefined;

  /** The page only shows how far it is; the picture counts more. */
  const notify = (progress: ImageRelayProgress): void => {
    try {
      needs.notifyRelayProgress(progress);
    } catch (error) {
      needs.log.warn({ err: errorMessage(error) }, "agentImageParts: progress notice failed");
    }
  };

  const describe = async ({ hash, image }: PreparedPicture, signal?: AbortSignal): Promise<GenerationPart> => {
    const answer = await relayImageDescription(image, needs, signal);
    if (answer === "not-configured") return noticePart(NOT_CONFIGURED_REASON);
    if ("problem" in answer) return noticePart(`识图转述失败，${answer.problem}`);
    descriptions.set(hash, answer.description);
    return descriptionPart(answer.description);
  };

  return {
    /** Pictures can be prepared from now on. */
    installAgentImagePartsCore(prepareImage: PrepareImage): void {
      pictures = createPreparedPictures(prepareImage, needs);
    },

    /** Answers the very same list when there is nothing to replace. */
    async resolveImageParts(
      messages: readonly ConversationMessage[],
      model: ResolvedModel,
      signal?: AbortSignal,
    ): Promise<GenerationMessage[]> {
      const targets = messages.flatMap(({ content }) => (Array.isArray(content) ? content.filter(isUnresolved) : []));
      // Without them, these are messages as the protocols know them.
      if (targets.length === 0) return messages as GenerationMessage[];
      if (!pictures) {
        needs.log.error("agentImageParts: core not installed (agentIpc wiring missing) — degrading image parts");
        return replaceParts(messages, async () => noticePart("图片暂无法处理，请稍后重试"));
      }

      const { hashOf, load } = pictures;
      const progress = { current: 0, total: targets.filter(pointerIn).length };
      const show = async (pointer: ImagePointer): Promise<GenerationPart> => {
        const knownHash = model.vision ? undefined : hashOf(pointer);
        const known = knownHash && descriptions.get(knownHash);
        if (known) return descriptionPart(known);
        const picture = await load(pointer);
        if ("reason" in picture) return noticePart(picture.reason);
        if (model.vision) return { type: "image", image: picture.image };
        const description = descriptions.get(picture.hash);
        if (description) return descriptionPart(description);
        notify({ ...progress });
        const part = await describe(picture, signal);
        notify({ ...progress });
        return part;
      };

      const shown = new Map<string, GenerationPart>();
      return replaceParts(messages, async (part) => {
        const pointer = pointerIn(part);
        if (!pointer) return noticePart("图片消息格式异常");
        progress.current++;
        const name = pointerName(pointer);
        const replacement = shown.get(name) ?? (await show(pointer));
        shown.set(name, replacement);
        return replacement;
      });
    },
  };
}

/** One after another, so that several pictures are described in turn. Messages without such parts stay as they are. */
async function replaceParts(
  messages: readonly ConversationMessage[],
  replace: (part: unknown) => Promise<GenerationPart>,
): Promise<GenerationMessage[]> {
  const replaced: GenerationMessage[] = [];
  for (const message of messages) {
    if (!Array.isArray(message.content) || !message.content.some(isUnresolved)) {
      replaced.push(message as GenerationMessage);
      continue;
    }
    const content: GenerationPart[] = [];
    for (const part of message.content)
      content.push(isUnresolved(part) ? await replace(part) : (part as GenerationPart));
    replaced.push({ ...message, role: "user", content });
  }
  return replaced;
}

/** A picture without its bytes. Messages come from stored sessions, which may hold anything in its place. */
function isUnresolved(part: unknown): boolean {
  if (!isRecord(part) || part.type !== "image") return false;
  return !isRecord(part.image) || !isFilledText(part.image.b64Json);
}

function pointerIn(part: unknown): ImagePointer | undefined {
  const image = isRecord(part) && isRecord(part.image) ? part.image : {};
  const { path, b64hash, projectPath } = image;
  if (!isFilledText(path)) return undefined;
  return {
    path,
    b64hash: isFilledText(b64hash) ? b64hash : "",
    projectPath: isFilledText(projectPath) ? projectPath : undefined,
  };
}

const descriptionPart = (description: string): GenerationPart => ({ type: "text", text: `[图片转述] ${description}` });

const noticePart = (reason: string): GenerationPart => ({
  type: "text",
  text: `[图片未识别：${reason}。请提示用户。]`,
});

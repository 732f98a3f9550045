/*
 * Turns a checked tool call into picture files in the project and a reply that lists them. Making
 * and editing differ in their parameters, file names and source picture, then share one path:
 * check the folder, choose the model, ask the gateway, check again, save, tell the UI. An error
 * before the saving leaves no file behind. Nothing is remembered between calls but what lies on
 * disk.
 */
import { existsSync, mkdirSync } from "node:fs";
import { extname, join, relative, resolve } from "node:path";
import { atomicWriteFileSync, readRegularFile } from "@tessary/desktop-agent";
import { characterBoundary, type GeneratedImage, type ImageGenerationRequest } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { uniquePath } from "../../ground/path-safety/free-name";
import { assertNotManaged, assertProjectFolder } from "../../ground/path-safety/project-paths";
import type { ModelGateway } from "../../models/model-gateway/model-gateway";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import {
  type CallContext,
  checkedHandler,
  type ToolHandlers,
  textParameter,
} from "../../workspace/tool-calls/checked-handler";
import { throwIfStopped } from "../../workspace/tool-calls/stopped-run";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { pictureFormat } from "./picture-format";

export interface ImageToolsNeeds {
  modelGateway: Pick<ModelGateway, "handleGenerateImage">;
  models: Pick<ModelResolution, "resolveImageModel">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
}

/**
 * The base from which `outputDir` is resolved, not a boundary: "../covers" leads to assets/covers.
 * The boundary is the project folder.
 */
const IMAGES_DIR = join("assets", "images");
const SHOWN_PROMPT_CHARS = 40;

/**
 * Shared by both tools. The defaults are filled in during the check, so the request has a size and
 * a count even when the caller gave neither.
 */
const wish = {
  prompt: textParameter("prompt"),
  size: textParameter("size").default("1024x1024"),
  n: z.int({ error: "n must be a positive integer" }).min(1, "n must be a positive integer").default(1),
};
const generation = z.object({
  ...wish,
  quality: textParameter("quality").optional(),
  outputDir: textParameter("outputDir").default("generation"),
});
const edit = z.object({
  ...wish,
  imagePath: textParameter("imagePath"),
  outputDir: textParameter("outputDir").default("edits"),
});

/** The tools that make and change pictures. */
export function createImageTools(needs: ImageToolsNeeds): ToolHandlers {
  return new Map([
    [
      "generate_image",
      checkedHandler(generation, async ({ outputDir, ...request }, call) => {
        const { prompt } = request;
        const paths = await makePictures(needs, call, {
          request,
          outputDir,
          // The clock is read for each picture, so the pictures of one call may bear different
          // times. The position tells them apart when the time is the same.
          nameOf: (position) => `${slugOf(prompt)}-${position}-${Date.now()}`,
        });
        // Counts the pictures that were saved, which can be fewer than the `n` asked for.
        return reply("generate_image", prompt, `已生成 ${paths.length} 张图片：`, paths, { count: paths.length });
      }),
    ],
    [
      "edit_image",
      checkedHandler(edit, async ({ outputDir, imagePath, ...request }, call) => {
        // Read before anything is ordered, so a missing source picture costs nothing.
        const image = await readSource(call.projectDir, imagePath);
        const paths = await makePictures(needs, call, {
          request: { ...request, image },
          outputDir,
          nameOf: (position) => `edit-${Date.now()}-${position}`,
        });
        return reply("edit_image", request.prompt, `已编辑生成 ${paths.length} 张图片：`, paths);
      }),
    ],
  ]);
}

interface Order {
  request: Omit<ImageGenerationRequest, "model">;
  outputDir: string;
  /** Without extension. Positions are those in the model's answer, from 1. */
  nameOf(position: number): string;
}

/** Answers the paths of the new pictures, from the project folder on. */
async function makePictures(
  { modelGateway, models, toolEvents }: ImageToolsNeeds,
  { projectDir, abort }: CallContext,
  { request, outputDir, nameOf }: Order,
): Promise<string[]> {
  // An absolute `outputDir` would replace the base altogether, which is why the checks look at the
  // resolved folder and not at the parameter.
  const folder = resolve(projectDir, IMAGES_DIR, outputDir);
  const assertFolder = () => {
    assertProjectFolder(projectDir);
    assertWithinProject(projectDir, folder);
    assertNotManaged(folder);
  };
  // Before the pictures are paid for, and again when they have come: much may have changed by then.
  assertFolder();
  // A project without an image model is not refused here: the "default" ids go to the gateway,
  // which has to deal with them.
  const { keyId, modelId } = models.resolveImageModel() ?? { keyId: "default", modelId: "default" };
  const payload = { ref: { keyId, modelId }, request: { model: "gpt-image-1", ...request } };
  const { images } = await modelGateway.handleGenerateImage(payload, abort);
  // A stop may have come while the pictures were made. From here to the notice there is no await,
  // so neither a stop nor another call of this process can come between the checks and the
  // writing.
  throwIfStopped(abort);
  assertFolder();

  // Would also create a missing project folder, so it must stay behind the second check.
  mkdirSync(folder, { recursive: true });
  // A picture without data is left out but keeps its position: if the second of three is empty,
  // the names carry 1 and 3.
  const paths = images.flatMap((image, at) => {
    const file = savePicture(folder, nameOf(at + 1), image);
    return file === undefined ? [] : [relative(projectDir, file)];
  });
  // Sent once per call and after the writing, so the paths can be opened at once. The list may be
  // empty.
  toolEvents.notifyUI({ type: "image:created", projectPath: projectDir, paths });
  return paths;
}

function savePicture(folder: string, name: string, { b64Json, mimeType }: GeneratedImage): string | undefined {
  if (!b64Json) return undefined;
  const bytes = Buffer.from(b64Json, "base64");
  // The bytes decide first, then the type the provider gave, then "webp". A JPEG is saved as .jpg.
  const format = pictureFormat(bytes, mimeType) ?? "webp";
  // Another call may have come to the same name in the same millisecond.
  const file = uniquePath(folder, `${name}.${format === "jpeg" ? "jpg" : format}`);
  atomicWriteFileSync(file, bytes);
  return file;
}

async function readSource(projectDir: string, imagePath: string) {
  const file = resolve(projectDir, imagePath);
  // Comes before the look at the disk, so a path outside the project is refused without telling
  // whether a file is there.
  assertWithinProject(projectDir, file);
  if (!existsSync(file)) throw new Error(`未找到源图片：${imagePath}`);
  const bytes = await readRegularFile(file);
  // The extension counts when the bytes tell nothing. ".jpg" does not contain "jpeg" and gets its
  // type from the default here.
  const format = pictureFormat(bytes, extname(file)) ?? "jpeg";
  return { b64Json: bytes.toString("base64"), mimeType: `image/${format}` };
}

/**
 * An answer without pictures is a normal reply with its own sentence, not an error.
 */
function reply(toolId: string, prompt: string, heading: string, paths: string[], more?: object): ToolReply {
  return {
    title: `${toolId}: ${prompt.slice(0, characterBoundary(prompt, SHOWN_PROMPT_CHARS))}`,
    output: paths.length > 0 ? [heading, ...paths].join("\n") : "模型未返回任何图片。",
    metadata: { paths, ...more },
  };
}

/**
 * Each run of other characters becomes one hyphen, dots and slashes too, so a prompt cannot lead
 * into another folder. "The Old Light!" gives "the-old-light-". The cut comes last, when the text
 * is plain ASCII and no character can be split.
 */
const slugOf = (prompt: string) =>
  prompt
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, 36);

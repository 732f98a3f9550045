/*
 * Declares one tool that makes pictures from a prompt and one that changes an existing picture,
 * both proxied to a handler. Only the prompt, and for an edit the source path, must be given. A
 * count, when given, is a whole number of at least 1.
 */
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";

/**
 * Already optional, so both schemas can take it as it stands. The value is relative to
 * assets/images/: "covers" means assets/images/covers.
 */
const outputDir = z.string().describe("Subdirectory under assets/images/ to save to").optional();

/** Making and changing pictures. */
export const imageTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "generate_image",
    class: "write",
    description: "Generate an image from a text prompt. Saves the result to the project assets directory.",
    parameters: z.object({
      prompt: z.string().describe("Image generation prompt"),
      size: z.string().describe('Image size (e.g. "1024x1024", "1792x1024")').optional(),
      quality: z.string().describe('Quality level: "auto", "low", "medium", "high"').optional(),
      n: z.int().min(1).describe("Number of images to generate (default 1)").optional(),
      outputDir,
    }),
  }),
  remoteToolProxy({
    id: "edit_image",
    class: "write",
    description: "Edit an existing image using a text prompt.",
    parameters: z.object({
      prompt: z.string().describe("Edit instruction"),
      imagePath: z.string().describe("Relative path to the source image"),
      size: z.string().describe("Output size").optional(),
      n: z.int().min(1).describe("Number of variations").optional(),
      outputDir,
    }),
  }),
];

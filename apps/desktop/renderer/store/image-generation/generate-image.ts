/*
 * Sends the author's prompt, the chosen model and the picture parameters to the desktop bridge as
 * one request, and returns its reply unchanged.
 */
import type { BrimelDesktop, ImageGenerationResponse, ImageInput, ModelRef } from "@tessary/shared-contracts";
import type { ImageGenParams } from "./image-families";

export interface PictureRequest {
  ref: ModelRef;
  prompt: string;
  params: ImageGenParams;
  /** The picture to edit. */
  image?: ImageInput | undefined;
  /** Painted where the model is to change it. */
  mask?: ImageInput | undefined;
}

const SENT_PARAMETERS = ["size", "n", "quality", "background", "outputFormat"] as const;

/** Has a model paint pictures. */
export async function generateImage(
  desktop: Pick<BrimelDesktop, "generateImage">,
  { ref, prompt, params, image, mask }: PictureRequest,
): Promise<ImageGenerationResponse> {
  // The method is optional on the bridge, so a missing one ends here as a rejected promise.
  if (!desktop.generateImage) throw new Error("Desktop model gateway is unavailable");
  // Empty and zero values are left out, not sent: size "auto", n 1 and quality "" give only `size`
  // and `n`.
  const given = SENT_PARAMETERS.filter((name) => params[name]).map((name) => [name, params[name]]);
  return desktop.generateImage({
    ref,
    request: {
      model: ref.modelId,
      prompt,
      ...Object.fromEntries(given),
      ...(image && { image }),
      ...(mask && { mask }),
    },
  });
}

/*
 * Sends a prompt as JSON, or a picture to edit as a multipart form, and has the reply turned into
 * images with their bytes. Both ways run as the work of one metered call, so retries, the second
 * request without a response format and the image downloads all count towards a single ledger row
 * and its latency.
 */
import type {
  ImageGenerationRequest,
  ImageGenerationResponse,
  ImageInput,
  ResolvedModel,
} from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { withEntryUsageMetering } from "../metering/meter-calls";
import { isResponseFormatRejection } from "../request-limits/endpoint-refusals";
import { loadHttpClient } from "../transport/connections";
import { postJson, postMultipart } from "../transport/http-requests";
import { openAiRequest } from "../transport/key-request";
import { withRetry } from "../transport/retry";
import { buildImageResponse } from "./image-reply";

/** Paints a picture from the prompt, or edits the one that the request carries. */
export function generateImage(
  model: ResolvedModel,
  request: ImageGenerationRequest,
  context: CallContext = {},
): Promise<ImageGenerationResponse> {
  const { image } = request;
  const paint = () =>
    image ? editImage(model, { ...request, image }, context) : generateFromPrompt(model, request, context);
  // A request without `n` is recorded as one image, the same default that the prompt's body uses.
  return withEntryUsageMetering(model, context, paint, { imageCount: request.n ?? 1 });
}

async function generateFromPrompt(
  model: ResolvedModel,
  request: ImageGenerationRequest,
  context: CallContext,
): Promise<ImageGenerationResponse> {
  const { prompt, n = 1, size, quality, background, outputFormat, outputCompression, moderation, user } = request;
  // Empty strings become undefined and so drop out of the JSON. The compression is passed on as it
  // is, since `||` would also lose a valid 0.
  const body = {
    model: model.modelId,
    prompt,
    n,
    size: size || undefined,
    quality: quality || undefined,
    background: background || undefined,
    output_format: outputFormat || undefined,
    output_compression: outputCompression,
    moderation: moderation || undefined,
    user: user || undefined,
  };
  const endpoint = openAiRequest(model, "/images/generations", context);
  const paint = (format: object) => withRetry(() => postJson({ ...endpoint, body: { ...body, ...format } }), context);
  // Only a refusal of this parameter leads to a second request, which has retries of its own; any
  // other error goes on to the caller.
  const reply = await paint({ response_format: "b64_json" }).catch((error: unknown) => {
    // Newer models refuse the parameter: they send the bytes always.
    if (isResponseFormatRejection(error)) return paint({});
    throw error;
  });
  return buildImageResponse(model, reply);
}

async function editImage(
  model: ResolvedModel,
  { prompt, image, mask, n, size }: ImageGenerationRequest & { image: ImageInput },
  context: CallContext,
): Promise<ImageGenerationResponse> {
  // Thrown inside the metered work: nothing is sent, but the ledger still gets a failure row.
  if (!image.b64Json) throw new ProtocolHttpError("editImage requires base64 image input", 500);
  const { FormData } = await loadHttpClient();
  const form = new FormData();
  form.set("model", model.modelId);
  form.set("prompt", prompt);
  form.set("image", base64ToBlob(image), "image.png");
  // A mask without base64 data is left out, and the edit goes ahead without it.
  if (mask?.b64Json) form.set("mask", base64ToBlob(mask), "mask.png");
  if (n) form.set("n", String(n));
  if (size) form.set("size", size);
  const request = openAiRequest(model, "/images/edits", context);
  return buildImageResponse(model, await withRetry(() => postMultipart({ ...request, form }), context));
}

function base64ToBlob({ b64Json, mimeType }: ImageInput): Blob {
  return new Blob([Buffer.from(b64Json, "base64")], { type: mimeType });
}

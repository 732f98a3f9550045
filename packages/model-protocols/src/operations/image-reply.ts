import type { GeneratedImage, ImageGenerationResponse, ResolvedModel } from "@tessary/shared-contracts";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { connectionsFor, loadHttpClient } from "../transport/connections";
import { ANSWER_LIMIT_BYTES, readBody, tooLongAnswer } from "../transport/read-body";
import { listField, textField } from "../transport/read-reply";
import { withRetry } from "../transport/retry";

/** The images of a reply, each with its bytes: an address that the provider gives soon expires. */
export async function buildImageResponse(model: ResolvedModel, reply: unknown): Promise<ImageGenerationResponse> {
  return { model: model.modelId, images: await Promise.all((listField(reply, "data") ?? []).map(imageWithBytes)) };
}

async function imageWithBytes(entry: unknown): Promise<GeneratedImage> {
  const url = textField(entry, "url");
  const b64Json = textField(entry, "b64_json") ?? textField(entry, "b64Json") ?? textField(entry, "base64");
  if (b64Json) return { b64Json, ...(url && { url }) };
  if (!url) throw new ProtocolHttpError("Image provider returned no base64 payload or URL", 502);
  return { url, b64Json: await withRetry(() => downloadAsBase64(url)) };
}

/** The address may lie anywhere, so it gets neither the key's headers nor its exemption from certificates. */
async function downloadAsBase64(url: string): Promise<string> {
  const { fetch } = await loadHttpClient();
  const response = await fetch(url, { dispatcher: await connectionsFor({}) });
  if (!response.ok) throw new ProtocolHttpError(`Image download failed with ${response.status}`, response.status);
  const { bytes, isWhole } = await readBody(response, ANSWER_LIMIT_BYTES);
  if (!isWhole) throw new ProtocolHttpError(tooLongAnswer, response.status);
  return Buffer.from(bytes).toString("base64");
}

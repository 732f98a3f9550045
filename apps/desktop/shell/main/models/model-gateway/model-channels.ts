/*
 * Puts the gateway's text, image, embedding and rerank handlers behind four channels that pages
 * can ask. Each payload is parsed with its shared schema before the handler gets it, so one that
 * does not fit throws here, and no model is looked up or called for it.
 */
import {
  generateEmbeddingPayloadSchema,
  generateImagePayloadSchema,
  generateTextPayloadSchema,
  rerankPayloadSchema,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ModelGateway } from "./model-gateway";

/** What pages have models do. They get the bare answer, and cannot cancel. */
export function registerModelGatewayIpc({ answer }: DesktopChannels, gateway: ModelGateway): void {
  answer("model:generate-text", (payload) => gateway.handleGenerateText(generateTextPayloadSchema.parse(payload)));
  answer("model:generate-image", (payload) => gateway.handleGenerateImage(generateImagePayloadSchema.parse(payload)));
  answer("model:generate-embedding", (payload) =>
    gateway.handleGenerateEmbedding(generateEmbeddingPayloadSchema.parse(payload)),
  );
  answer("model:rerank", (payload) => gateway.handleRerank(rerankPayloadSchema.parse(payload)));
}

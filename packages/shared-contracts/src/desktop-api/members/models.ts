import type { CliModelsReply, CliModelsRequest, CliProbeSnapshot } from "../../model/cli-models";
import type { ImageRelayProgress } from "../../model/conversation-images";
import type { GenerateTextPayload, TextGenerationResponse } from "../../model/generation-request";
import type {
  EmbeddingResponse,
  GenerateEmbeddingPayload,
  GenerateImagePayload,
  ImageGenerationResponse,
  RerankPayload,
  RerankResponse,
} from "../../model/image-embedding-rerank";
import type { ListedModel, RemoteModelsRequest } from "../../model/model-lists";
import type { UsageClearReply, UsageOverview } from "../../usage/usage-overview";
import { push, request } from "../member-kinds";

/** Models and what they cost. */
export const modelsMembers = {
  listRemoteModels: request("model:list-remote-models").as<(request: RemoteModelsRequest) => ListedModel[]>(),
  listCliModels: request("model:list-cli-models").as<(request: CliModelsRequest) => CliModelsReply>(),
  cliProbeStatus: request("model:cli-probe-status").as<() => Record<string, CliProbeSnapshot>>(),
  cliProbeRun: request("model:cli-probe-run").as<(input: { keyId: string }) => CliProbeSnapshot>(),
  generateText: request("model:generate-text").as<(payload: GenerateTextPayload) => TextGenerationResponse>(),
  generateImage: request("model:generate-image").as<(payload: GenerateImagePayload) => ImageGenerationResponse>(),
  generateEmbedding: request("model:generate-embedding").as<(payload: GenerateEmbeddingPayload) => EmbeddingResponse>(),
  rerank: request("model:rerank").as<(payload: RerankPayload) => RerankResponse>(),
  usageOverview: request("usage:overview").as<() => UsageOverview>(),
  usageClear: request("usage:clear").as<() => UsageClearReply>(),
  onImageRelayProgress: push("image-relay-progress").as<ImageRelayProgress>(),
};

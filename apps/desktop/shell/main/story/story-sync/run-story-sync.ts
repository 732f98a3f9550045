import {
  generateText,
  ProtocolHttpError,
  ProtocolNotImplementedError,
  ProtocolSchemaError,
} from "@tessary/model-protocols";
import {
  buildStorySyncMessages,
  errorMessage,
  type FieldVersions,
  parseStorySyncResponse,
  type ResolvedModel,
  recordOf,
  type StorySyncAnswer,
  type StorySyncRequest,
  type TextGenerationRequest,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";

export type StorySyncNeeds = Pick<ModelResolution, "resolveModelToCall">;

export function registerStorySyncIpc({ answer }: DesktopChannels, needs: StorySyncNeeds): void {
  answer("storySync:run", (payload) =>
    recordOf(payload?.ref) ? runStorySync(payload, needs) : fallBack("story-sync resolve failed: no model is named"),
  );
}

/**
 * Has a model propose what a freshly written chapter changes in the story's plan. Nothing is written. Every failure is an
 * answer that sends the page back to its own rules.
 */
export async function runStorySync(
  payload: StorySyncRequest,
  { resolveModelToCall }: StorySyncNeeds,
): Promise<StorySyncAnswer> {
  let model: ResolvedModel;
  try {
    model = await resolveModelToCall(payload.ref);
  } catch (error) {
    return fallBack(`story-sync resolve failed: ${errorMessage(error)}`);
  }

  let text: string;
  try {
    ({ text } = await generateText(model, buildTextRequest(model, payload)));
  } catch (error) {
    return fallBack(`story-sync LLM call ${describeFailure(error)}; falling back to rules`);
  }

  const { runId, chapterId, fieldVersions } = payload;
  const reply = parseStorySyncResponse(text, {
    runId,
    chapterId,
    fieldVersions: normaliseFieldVersions(fieldVersions),
  });
  if (!reply.ok) return fallBack(`story-sync parse failed: ${reply.reason}`);
  const { patches, summary } = reply.payload;
  return { patches, summary, fallbackToRules: false };
}

const fallBack = (summary: string): StorySyncAnswer => ({ patches: [], summary, fallbackToRules: true });

function buildTextRequest({ modelId }: ResolvedModel, payload: StorySyncRequest): TextGenerationRequest {
  return {
    model: modelId,
    messages: buildStorySyncMessages(payload),
    temperature: 0.2,
    taskType: "story-sync",
  };
}

/** Tells a refusal by the provider from everything else that can go wrong. */
function describeFailure(error: unknown): string {
  const isProtocolError = [ProtocolHttpError, ProtocolSchemaError, ProtocolNotImplementedError].some(
    (kind) => error instanceof kind,
  );
  const name = (error instanceof Error && error.name) || "Error";
  return `${isProtocolError ? "failed" : "threw"} (${name})`;
}

/** A version that a page does not know as a number holds no proposal back. */
function normaliseFieldVersions(versions: FieldVersions | undefined): FieldVersions {
  return Object.fromEntries(Object.entries(recordOf(versions) ?? {}).filter(([, version]) => Number.isFinite(version)));
}

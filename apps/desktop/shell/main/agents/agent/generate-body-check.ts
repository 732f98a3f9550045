import type { AgentGeneratePayload, AgentPayloadMessage } from "@tessary/desktop-agent";
import { type GenerationMessage, generateTextPayloadSchema } from "@tessary/shared-contracts";

const PLACEHOLDER_IMAGE = {
  type: "image",
  image: { b64Json: "__placeholder__", mimeType: "application/octet-stream" },
} as const;

/**
 * Finds what would fail at the provider, while it can still be told what is wrong. Pictures are pointers at this point,
 * which the gateway replaces: they pass.
 */
export function assertAgentGenerateBodyValid({ request, ...body }: AgentGeneratePayload): void {
  const messages = request.messages.map(placeholderImageParts);
  const probe = generateTextPayloadSchema.safeParse({ ...body, request: { ...request, messages } });
  if (probe.success) return;
  const problems = probe.error.issues.slice(0, 3).map(({ path, message }) => {
    return `${path.join(".") || "<root>"}: ${message}`;
  });
  throw new Error(`agent generate body failed schema validation: ${problems.join("; ")}`);
}

/** Messages come from stored sessions, so that `content` may be anything. */
function placeholderImageParts(message: AgentPayloadMessage): GenerationMessage | AgentPayloadMessage {
  if (message.role !== "user" || !Array.isArray(message.content)) return message;
  return { ...message, content: message.content.map((part) => (part.type === "image" ? PLACEHOLDER_IMAGE : part)) };
}

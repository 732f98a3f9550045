import type { ResolvedModel, TextGenerationRequest, ToolFunction } from "@tessary/shared-contracts";

/** The request's tools; a later one replaces an earlier one of the same name, which providers would refuse. */
export function requestTools({ tools }: TextGenerationRequest): ToolFunction[] | undefined {
  if (!tools?.length) return undefined;
  return [...new Map(tools.map((tool) => [tool.function.name, tool])).values()];
}

/** The system messages as the one text that providers take. */
export function systemText({ messages }: TextGenerationRequest): string | undefined {
  const texts = messages.filter((message) => message.role === "system").map((message) => message.content);
  return texts.length > 0 ? texts.join("\n") : undefined;
}

/** A temperature of the request's own always wins. */
export function withDefaultTemperature(
  { defaultTemperature }: ResolvedModel,
  request: TextGenerationRequest,
): TextGenerationRequest {
  return { ...request, temperature: request.temperature ?? defaultTemperature };
}

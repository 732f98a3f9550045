import { errorMessage, validationIssues } from "@tessary/shared-contracts";
import type { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";

/** The answer of a search tool that has nothing to show; `output` tells the model why. */
export function noHits(toolId: string, output: string, details: object = {}): ToolReply {
  return { title: toolId, output, metadata: { count: 0, hits: [], ...details } };
}

/** Fits `checkedHandler`, whose parameters it answers for. */
export function refuseSearch(toolId: string, output: string, log: Logger) {
  return (error: z.ZodError): ToolReply => {
    log.warn({ err: validationIssues(error).join("; ") }, `${toolId}: invalid params`);
    return noHits(toolId, output);
  };
}

export interface FailedSearch {
  /** What failed, as the model reads it before the error. */
  output: string;
  warning: string;
  /** Tells the search apart in the log. */
  subject: object;
}

export function failedSearch(
  toolId: string,
  log: Logger,
  { output, warning, subject }: FailedSearch,
  thrown: unknown,
): ToolReply {
  const error = errorMessage(thrown);
  log.warn({ err: error, ...subject }, `${toolId}: ${warning}`);
  return noHits(toolId, `${output}: ${error}`, { error });
}

// The one public entry of the model protocols. One line a file, grouped by folder.

export * from "./call-context";
export * from "./command-line-agent";
export * from "./delta-callback";
export * from "./failures/classify-failure";
export * from "./failures/error-causes";
export * from "./failures/protocol-errors";
export * from "./metering/budget-gate";
export { normalizeLedgerSessionId, readCliAttemptUsage } from "./metering/meter-calls";
export * from "./metering/usage-sink";
export * from "./operations/generate-embeddings";
export * from "./operations/generate-image";
export * from "./operations/list-models";
export * from "./operations/rerank";
export * from "./request-limits/signal-with-timeout";
export { BACKGROUND_FALLBACK_TOTAL_TIMEOUT_MS } from "./text-generation/generate-streamed";
export { generateText, generateTextStream } from "./text-generation/generate-text";
export { endlessAnswer, LONGEST_ANSWER } from "./text-generation/streamed-answer";
export { areOversized, parseToolArguments } from "./text-generation/tool-arguments";
export { isRetryableProtocolError, retryPause } from "./transport/retry";

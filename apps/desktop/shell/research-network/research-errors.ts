/** An address that research must not reach. Messages are for the author. */
export class SsrfBlockedError extends Error {
  override readonly name = "SsrfBlockedError";

  constructor(
    message: string,
    /** As the caller gave it. */
    readonly url: string,
    readonly blockReason: "invalid-url" | "scheme" | "private-ip" | "dns-failed",
  ) {
    super(message);
  }
}

/** A request that failed. What a server answers is no failure, whatever its status. */
export class ResearchNetworkError extends Error {
  override readonly name = "ResearchNetworkError";

  constructor(
    message: string,
    readonly reason: "abort" | "timeout" | "network" | "http-status" | "body-too-large",
    cause?: unknown,
  ) {
    super(message, { cause });
  }
}

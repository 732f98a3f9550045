import type { Agent, Dispatcher } from "undici";

let client: Promise<typeof import("undici")> | undefined;
/** The HTTP client takes as long to load as half of the program, and the start needs none. */
export function loadHttpClient(): Promise<typeof import("undici")> {
  client ??= import("undici");
  return client;
}

let verifying: Agent | undefined;
/** Accepts any certificate, for endpoints that the author hosts. */
let insecure: Agent | undefined;

/**
 * A provider that sends nothing for this long will not come back, and work that nobody watches would wait for it
 * forever. The HTTP client's own 300 s are too short for a long answer that comes in one piece.
 */
const SILENCE_LIMIT_MS = 1_800_000;

export interface KeyConnection {
  /** Named after its opposite: true asks for the pool that skips the check. */
  verifySsl?: boolean;
  /** How long the author lets this key be silent. */
  timeoutSeconds?: number;
}

/** The connection pool for requests with a key. */
export async function connectionsFor({ verifySsl, timeoutSeconds = 0 }: KeyConnection): Promise<Dispatcher> {
  const { Agent } = await loadHttpClient();
  const silenceMs = Math.max(SILENCE_LIMIT_MS, timeoutSeconds * 1000);
  const limits = { headersTimeout: silenceMs, bodyTimeout: silenceMs };
  if (verifySsl === true) insecure ??= new Agent({ connect: { rejectUnauthorized: false } });
  verifying ??= new Agent();
  const connections = (verifySsl === true && insecure) || verifying;
  return connections.compose((dispatch) => (request, handler) => dispatch({ ...request, ...limits }, handler));
}

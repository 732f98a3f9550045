import { Agent, type Dispatcher } from "undici";

const verifying = new Agent();
let insecure: Agent | undefined;

/** The one connection pool that accepts any certificate, for endpoints that the author hosts. */
export function getInsecureDispatcher(): Agent {
  insecure ??= new Agent({ connect: { rejectUnauthorized: false } });
  return insecure;
}

/**
 * A provider that sends nothing for this long will not come back, and work that nobody watches would wait for it
 * forever. The HTTP client's own 300 s are too short for a long answer that comes in one piece.
 */
const SILENCE_LIMIT_MS = 1_800_000;

interface KeyConnection {
  /** Named after its opposite: true asks for the pool that skips the check. */
  verifySsl?: boolean;
  /** How long the author lets this key be silent. */
  timeoutSeconds?: number;
}

export function connectionsFor({ verifySsl, timeoutSeconds = 0 }: KeyConnection): Dispatcher {
  const silenceMs = Math.max(SILENCE_LIMIT_MS, timeoutSeconds * 1000);
  const limits = { headersTimeout: silenceMs, bodyTimeout: silenceMs };
  const connections = verifySsl === true ? getInsecureDispatcher() : verifying;
  return connections.compose((dispatch) => (request, handler) => dispatch({ ...request, ...limits }, handler));
}

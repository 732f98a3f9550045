import { Agent } from "undici";

/**
 * The HTTP client gives up by itself after 300 s without headers or data, while a long answer may take longer. How
 * long a call may last is decided by its own signal.
 */
const noLimitsOfItsOwn = { headersTimeout: 0, bodyTimeout: 0 };

const verifying = new Agent(noLimitsOfItsOwn);
let insecure: Agent | undefined;

/** The one connection pool that accepts any certificate, for endpoints that the author hosts. */
export function getInsecureDispatcher(): Agent {
  insecure ??= new Agent({ ...noLimitsOfItsOwn, connect: { rejectUnauthorized: false } });
  return insecure;
}

/** `verifySsl` is named after its opposite: true asks for the pool that skips the check. */
export function connectionsFor({ verifySsl }: { verifySsl?: boolean }): Agent {
  return verifySsl === true ? getInsecureDispatcher() : verifying;
}

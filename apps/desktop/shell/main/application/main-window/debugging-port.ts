import type { Logger } from "../../ground/logging/process-logger";

const DEFAULT_PORT = 9222;

/** The port on which developers inspect the pages of a development build; undefined keeps it shut. */
export function debuggingPort(value: string | undefined, log: Logger): number | undefined {
  if (!value) return DEFAULT_PORT;
  if (value === "0") return undefined;
  if (!/^\d+$/.test(value)) {
    log.warn({ value }, 'BRIMEL_CDP_PORT must be a decimal number (1-65535, or "0" to disable) — falling back to 9222');
    return DEFAULT_PORT;
  }
  const port = Number(value);
  if (port >= 1 && port <= 65535) return port;
  log.warn({ value }, "BRIMEL_CDP_PORT out of range (1-65535) — falling back to 9222");
  return DEFAULT_PORT;
}

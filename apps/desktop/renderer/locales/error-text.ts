import type { Lookup } from "./translate";

/** An error kept for the agent panel: a message, or the key of a text, which ": " and a detail may follow. */
export function errorText(error: string, t: Lookup): string {
  if (!error.startsWith("agent.")) return error;
  const [key = "", ...detail] = error.split(": ");
  return [t(key), ...detail].join(": ");
}

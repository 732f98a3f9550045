import type { z } from "zod";

/** The reason that a page shows when it has sent something else than the channel takes. */
export function invalidInput({ issues: [issue] }: z.ZodError): string {
  return `invalid input (${issue?.path.join(".") ?? "?"}: ${issue?.message ?? "unknown"})`;
}

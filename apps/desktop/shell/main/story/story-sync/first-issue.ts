import type { z } from "zod";

/** What the model is told of a value that does not fit. */
export const firstIssue = ({ issues }: z.ZodError): string => issues[0]?.message ?? "invalid";

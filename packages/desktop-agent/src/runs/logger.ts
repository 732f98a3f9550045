import pino from "pino";
import { z } from "zod";

const LEVELS = ["debug", "info", "warn", "error", "fatal"] as const;

/** A `LOG_LEVEL` that names no level counts as the default. */
export const envSchema = z.object({ LOG_LEVEL: z.enum(LEVELS).catch("info") });

/** Writes one JSON object a line to the standard output, apart from the application's daily log files. */
export const logger = pino({
  level: envSchema.parse(process.env).LOG_LEVEL,
  formatters: { level: (label) => ({ level: label }) },
});

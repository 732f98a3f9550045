import pino from "pino";
import { z } from "zod";

const LEVELS = ["debug", "info", "warn", "error", "fatal"] as const;

/** A `LOG_LEVEL` that names no level counts as the default. */
export const envSchema = z.object({ LOG_LEVEL: z.enum(LEVELS).catch("info") });

/** In bytes, of lines that nobody takes. Further ones are lost. */
const MOST_WAITING = 1024 * 1024;

const output = pino.destination({ dest: process.stdout.fd || 1, sync: false, maxLength: MOST_WAITING });
// The terminal is closed, or the disk full that the lines go to.
output.on("error", () => undefined);
// For such lines it would try for ever, and the program never end.
output.flushSync = () => undefined;

/** Writes one JSON object a line to the standard output, apart from the application's daily log files. */
export const logger = pino(
  {
    level: envSchema.parse(process.env).LOG_LEVEL,
    formatters: { level: (label) => ({ level: label }) },
  },
  output,
);

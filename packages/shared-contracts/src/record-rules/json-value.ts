import { z } from "zod";

/** Whatever a JSON text can hold: numbers are finite, and nothing is undefined. */
export const jsonValueSchema = z.json();
export type JsonValue = z.infer<typeof jsonValueSchema>;

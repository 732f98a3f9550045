import { z } from "zod";

/** At most `max` UTF-16 units, as the records count. The schema library counts whole characters. */
export function limitedText(max: number, message?: string) {
  return z
    .string()
    .max(max, message)
    .refine((text) => text.length <= max, message ?? `太长：最多 ${max} 个字符`);
}

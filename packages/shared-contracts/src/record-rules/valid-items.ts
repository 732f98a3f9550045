import type { z } from "zod";

/** The items that fit the record, in their order; the others are left out one by one. Whatever is no list has none. */
export function validItems<Schema extends z.ZodType>(schema: Schema, items: unknown): z.output<Schema>[] {
  if (!Array.isArray(items)) return [];
  return items.flatMap((item) => {
    const read = schema.safeParse(item);
    return read.success ? [read.data] : [];
  });
}

import { z } from "zod";

type Undefaulted<Field> = Field extends z.ZodDefault<infer Inner> ? Undefaulted<Inner> : Field;

type PartialShape<Shape extends z.core.$ZodShape> = {
  [Key in keyof Shape]: z.ZodOptional<Extract<Undefaulted<Shape[Key]>, z.core.$ZodType>>;
};

/**
 * The record of a change to part of `record`: every field may be missing, and a missing field stays missing.
 * The validator's own `partial()` fills in defaults, which would reset stored values that the change never named.
 */
export function partialRecord<Shape extends z.core.$ZodShape>(
  record: z.ZodObject<Shape>,
): z.ZodObject<PartialShape<Shape>> {
  const fields = Object.entries(record.shape).map(([key, field]) => [key, z.optional(withoutDefault(field))]);
  // The entries lose the tie between key and field; the mapped type above states it again.
  return z.object(Object.fromEntries(fields)) as z.ZodObject<PartialShape<Shape>>;
}

function withoutDefault(field: z.core.$ZodType): z.core.$ZodType {
  return field instanceof z.ZodDefault ? withoutDefault(field.def.innerType) : field;
}

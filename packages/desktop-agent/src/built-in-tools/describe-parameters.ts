import { z } from "zod";

/**
 * A record's parameters with what a model is told of each. Whatever ties two parameters together stays with the handler,
 * which checks the call against the record itself.
 */
export function describeParameters<Shape extends Readonly<Record<string, z.ZodType>>>(
  { shape }: z.ZodObject<Shape>,
  meanings: Readonly<Record<keyof Shape, string>>,
): z.ZodObject {
  const fields = Object.entries<z.ZodType>(shape);
  const told = new Map<PropertyKey, string>(Object.entries(meanings));
  return z.object(Object.fromEntries(fields.map(([name, field]) => [name, field.describe(told.get(name) ?? name)])));
}

import type { z } from "zod";

/**
 * Work that runs only with parameters of the right form: the run loop hands on what the model sent, and arguments that
 * were cut off arrive as an empty record. `refuse` says in the tool's own words what is wrong, or throws it.
 */
export function withParameters<Schema extends z.ZodType, Rest extends unknown[], Reply>(
  schema: Schema,
  work: (parameters: z.output<Schema>, ...rest: Rest) => Reply | Promise<Reply>,
  refuse: (error: z.ZodError, given: unknown) => Reply,
): (given: unknown, ...rest: Rest) => Promise<Reply> {
  return async (given, ...rest) => {
    const parameters = schema.safeParse(given);
    return parameters.success ? work(parameters.data, ...rest) : refuse(parameters.error, given);
  };
}

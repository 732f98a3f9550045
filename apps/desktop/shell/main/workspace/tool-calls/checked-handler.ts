import { withParameters } from "@tessary/desktop-agent";
import { z } from "zod";
import type { ToolCall, ToolHandler, ToolReply } from "./tool-handler";

export type ToolHandlers = ReadonlyMap<string, ToolHandler>;
export type CallContext = Omit<ToolCall, "params">;

/** A tool's work with its parameters checked. What breaks the schema is thrown, in the schema's own words. */
export function checkedHandler<Schema extends z.ZodType, Reply extends ToolReply = ToolReply>(
  schema: Schema,
  work: (parameters: z.output<Schema>, context: CallContext) => Reply | Promise<Reply>,
  refuse: (error: z.ZodError, given: unknown) => Reply = throwFirstIssue,
): (call: ToolCall) => Promise<Reply> {
  const checked = withParameters(schema, work, refuse);
  // Parameters that are no record hold nothing: the schema then says what is missing.
  return ({ params, ...context }) => checked(params ?? {}, context);
}

function throwFirstIssue(error: z.ZodError): never {
  throw new Error(error.issues[0]?.message);
}

/** A text that the tool cannot do without; an empty one is allowed. */
export const textParameter = (name: string) => z.string({ error: `${name} must be a string` });

/** Nothing for a value that is no count. */
export const countParameter = z.int().min(0).optional().catch(undefined);

import type { ChildAgentEvent } from "@tessary/shared-contracts";

/** Which child agent speaks. */
export type ChildScope = Pick<ChildAgentEvent, "source" | "role" | "depth">;

/** Stands before everything that a child agent says in its parent's conversation. */
export const childTagPrefix = ({ source, role, depth }: ChildScope): string =>
  `[${source}:${role}${depth > 1 ? `:d${depth}` : ""}]`;

export interface TaggedContent extends ChildScope {
  /** What the child agent said. */
  rest: string;
}

export function parseChildTag(content: string): TaggedContent | undefined {
  const match = /^\[(skill|subagent):([^\]:]+)(?::d(\d+))?\]\s*/.exec(content);
  if (!match) return undefined;
  const [tag, source, role = "", depth = "1"] = match;
  return { source: source as ChildScope["source"], role, depth: Number(depth), rest: content.slice(tag.length) };
}

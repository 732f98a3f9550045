import { z } from "zod";

interface AlikeActions {
  names: string[];
  fields: Readonly<Record<string, z.core.$ZodType>>;
}

/**
 * The same actions, told in fewer words: those that carry the same fields, such as adding and updating a scene, become
 * one with several names. Every request of every agent carries these schemas.
 */
export function joinAlikeActions(actions: z.ZodDiscriminatedUnion<readonly z.ZodObject[], "op">): z.ZodType {
  const kinds: AlikeActions[] = [];
  for (const { shape } of actions.options) {
    const { op, ...fields } = shape;
    const names = op instanceof z.ZodLiteral ? [...op.values].map(String) : [];
    const alike = kinds.find((kind) => hasSameFields(kind.fields, fields));
    if (alike) alike.names.push(...names);
    else kinds.push({ names, fields });
  }
  return z.union(kinds.map(({ names, fields }) => z.object({ op: z.enum(names), ...fields })));
}

function hasSameFields(one: AlikeActions["fields"], other: AlikeActions["fields"]): boolean {
  const names = Object.keys(one);
  return names.length === Object.keys(other).length && names.every((name) => one[name] === other[name]);
}

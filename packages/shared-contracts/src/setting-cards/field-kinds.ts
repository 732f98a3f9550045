import { z } from "zod";

/** What the fields of a card are made of. All may be missing; only a whole group may also be null, which clears it. */
export const text = z.string().optional();
export const texts = z.array(z.string()).optional();
export const group = <Shape extends z.core.$ZodLooseShape>(fields: Shape) => z.object(fields).nullish();

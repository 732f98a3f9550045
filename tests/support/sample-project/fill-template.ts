import { phrases } from "./phrases";
import type { Random } from "./random";

/** What the names in braces stand for in one scene: a text, or a list to choose from. */
export type Cast = Readonly<Record<string, string | readonly string[]>>;

/** Puts the scene's own names and phrases of the stock into a template, as deep as they ask for more. */
export function fillTemplate(template: string, cast: Cast, random: Random): string {
  if (!template.includes("{")) return template;
  let filled = "";
  for (const { text, slot } of partsOf(template)) {
    filled += text;
    if (!slot) continue;
    const filling = cast[slot] ?? phrases[slot];
    if (filling === undefined) throw new Error(`No phrase is called “${slot}”, which “${template}” asks for`);
    filled += fillTemplate(typeof filling === "string" ? filling : random.pick(filling), cast, random);
  }
  return filled;
}

interface TemplatePart {
  text: string;
  slot?: string;
}

/** Millions of sentences come from some thousand templates: each is taken apart once. */
const partsByTemplate = new Map<string, TemplatePart[]>();

function partsOf(template: string): TemplatePart[] {
  const known = partsByTemplate.get(template);
  if (known) return known;
  const parts: TemplatePart[] = template.split("}").map((piece) => {
    const [text = "", slot] = piece.split("{");
    return slot === undefined ? { text } : { text, slot };
  });
  partsByTemplate.set(template, parts);
  return parts;
}

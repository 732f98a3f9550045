import { escapeRegExp } from "../../text/escape-reg-exp";

/** Each pattern is built once: a relay's key lists hundreds of models, and all of them are matched at every call. */
const expressions = new Map<string, RegExp>();

/** Whether the whole value fits: "*" stands for any characters, "?" for one. Letter case does not count. */
export function globMatch(pattern: string, value: string): boolean {
  let expression = expressions.get(pattern);
  if (!expression) {
    const source = escapeRegExp(pattern).replaceAll("\\*", ".*").replaceAll("\\?", ".");
    expression = new RegExp(`^${source}$`, "isu");
    expressions.set(pattern, expression);
  }
  return expression.test(value);
}

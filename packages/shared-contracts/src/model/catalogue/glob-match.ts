import { escapeRegExp } from "../../text/escape-reg-exp";

/** Whether the whole value fits: "*" stands for any characters, "?" for one. Letter case does not count. */
export function globMatch(pattern: string, value: string): boolean {
  const expression = escapeRegExp(pattern).replaceAll("\\*", ".*").replaceAll("\\?", ".");
  return new RegExp(`^${expression}$`, "isu").test(value);
}

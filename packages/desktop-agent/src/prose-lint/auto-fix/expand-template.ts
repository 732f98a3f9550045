const TOKEN = /\$(?:([$&`'])|<([^>]*)>|(\d\d?))/g;

/**
 * What a replacement template writes for one match. A group that the pattern does not have is empty, where the
 * language's own `replace` would leave its token standing.
 */
export function expandReplacementTemplate(template: string, match: RegExpMatchArray, stretch: string): string {
  const { 0: matched, index = 0, groups } = match;
  return template.replace(TOKEN, (token, sign?: string, name?: string, digits?: string) => {
    if (sign === "$") return "$";
    if (sign === "&") return matched;
    if (sign === "`") return stretch.slice(0, index);
    if (sign === "'") return stretch.slice(index + matched.length);
    if (name !== undefined) return groups?.[name] ?? "";
    return expandNumber(digits ?? "", match) ?? token;
  });
}

/** Two digits name one group, or else a group of one digit with a plain digit behind it. */
function expandNumber(digits: string, match: RegExpMatchArray): string | undefined {
  const number = Number(digits);
  if (number === 0) return undefined;
  if (digits.length === 1) return match[number] ?? "";
  const [first = "", second] = digits;
  const ofFirst = first === "0" ? undefined : match[Number(first)];
  return match[number] ?? (ofFirst === undefined ? undefined : `${ofFirst}${second}`);
}

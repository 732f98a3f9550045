import { reader } from "./markdown-reader";

const ADDRESS = /(?<![a-z0-9+.-])(?:https?|ftp):\/\//gi;

/** Escapes a text but for the web addresses in it, whose backslashes would become part of them. */
export function escapeAroundAddresses(
  text: string,
  escapeStart: (text: string) => string,
  escapeRest: (text: string) => string,
): string {
  const pieces: { address: string; text: string }[] = [{ address: "", text }];
  let from = 0;
  for (const { index } of text.matchAll(ADDRESS)) {
    const address = index < from ? undefined : reader.linkify.matchAtStart(text.slice(index))?.url;
    const last = pieces.at(-1);
    if (!address || !last) continue;
    last.text = text.slice(from, index);
    from = index + address.length;
    pieces.push({ address, text: text.slice(from) });
  }
  return pieces.reduceRight((after, piece, at) => {
    const escaped = (at === 0 ? escapeStart : escapeRest)(piece.text) + after;
    return (piece.address && writeAddress(piece.address, escaped)) + escaped;
  }, "");
}

/** Bare where the reader finds the same address again, whatever follows it; else in angle brackets. */
export function writeAddress(address: string, after: string): string {
  const found = reader.linkify.matchAtStart(address + after.slice(0, 50))?.url;
  return found === address && !address.endsWith("*") ? address : `<${address}>`;
}

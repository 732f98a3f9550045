import { between } from "@tessary/shared-contracts";

/** Leaves out comments, references and what a browser would hide. Templates and all other markup stay. */
export function cleanWikitext(wikitext: string): string {
  let text = withoutSpans(wikitext, "<!--", "-->");
  text = withoutTags(text, /<ref\b/gi, (tag) => tag.endsWith("/>"));
  text = withoutTags(text, /<ref\b/gi, () => true, /<\/ref>/gi);
  text = withoutTags(text, /<div\b/gi, (tag) => /display\s*:\s*none/i.test(tag), /<\/div>/gi);
  return text
    .replace(/[^\S\n]+/g, " ")
    .replaceAll(" \n", "\n")
    .replaceAll("\n ", "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

export function withoutSpans(text: string, open: string, close: string): string {
  let kept = "";
  let from = 0;
  for (let span = between(text, 0, open, close); span; span = between(text, from, open, close)) {
    kept += text.slice(from, span.start);
    from = span.end;
  }
  return kept + text.slice(from);
}

/**
 * Leaves out the meant tags, each up to the next closing one where `closing` is given. Every place of the text is visited
 * once: what a tag that is not meant holds can hold no meant one either.
 */
function withoutTags(text: string, opening: RegExp, isMeant: (tag: string) => boolean, closing?: RegExp): string {
  let kept = "";
  let from = 0;
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    let end = text.indexOf(">", found.index) + 1;
    if (end === 0) break;
    if (isMeant(text.slice(found.index, end))) {
      if (closing) {
        closing.lastIndex = found.index;
        if (!closing.exec(text)) break;
        end = closing.lastIndex;
      }
      kept += text.slice(from, found.index);
      from = end;
    }
    opening.lastIndex = end;
  }
  return kept + text.slice(from);
}

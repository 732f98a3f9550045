// Authors and models word and number their headings as they like, so that a section is known by a few words alone. The
// first row that fits decides.
const SECTION_WORDS = [
  ["voice", /声音画像/],
  ["stats", /机械统计/],
  ["syntax", /句法与节奏|文字节奏/],
  ["narrative", /叙事节奏/],
  ["dialogue", /对话/],
  ["description", /描写.*取舍/],
  ["imagery", /意象.*比喻|比喻思维/],
  ["emotion", /情绪手法/],
  ["info", /信息处理/],
  ["character", /人物呈现/],
  ["expectation", /期待管理/],
  ["prohibitions", /禁则/],
  ["excerpt", /节选/],
  ["appendix", /附录/],
] as const;

export type StyleSectionKey = (typeof SECTION_WORDS)[number][0];

export interface StyleSection {
  /** The whole line, as written. */
  heading: string;
  content: string;
  /** Undefined for a section that the author has made up. */
  key: StyleSectionKey | undefined;
}

export interface CardLine {
  text: string;
  /** Where it begins in the card. */
  start: number;
  /** Prose that is quoted word for word: nothing in it is a heading. */
  isFenced: boolean;
}

export function* cardLines(card: string): Generator<CardLine> {
  let start = 0;
  let isFenced = false;
  for (const text of card.split("\n")) {
    const isFence = /^\s*```/.test(text);
    yield { text, start, isFenced: isFenced || isFence };
    if (isFence) isFenced = !isFenced;
    start += text.length + 1;
  }
}

/** What stands before the first heading belongs to no section. */
export function parseStyleSections(body: string): StyleSection[] {
  const sections: StyleSection[] = [];
  for (const { text, isFenced } of cardLines(body)) {
    const title = isFenced ? undefined : /^##(?!#)\s*(\S.*)$/.exec(text)?.[1];
    const current = sections.at(-1);
    if (title) sections.push({ heading: text, content: "", key: keyOf(title) });
    else if (current) current.content = current.content ? `${current.content}\n${text}` : text;
  }
  return sections;
}

function keyOf(title: string): StyleSectionKey | undefined {
  return SECTION_WORDS.find(([, words]) => words.test(title))?.[0];
}

const MOST_WORDS = 6;

/** Words that stand in any question, and in most passages too. */
const FUNCTION_WORDS = new Set(
  (
    "的 地 得 了 着 过 吗 呢 吧 啊 是 在 有 没 没有 不 要 会 能 和 与 跟 或 及 也 都 就 又 还 被 把 对 从 向 到 给 让 为 之 其 于 " +
    "谁 什么 哪 哪里 哪儿 哪个 哪些 怎么 怎样 如何 为什么 为何 多少 几 何时 什么时候 这 那 这个 那个 他 她 它 他们 她们 我 你 我们 你们 " +
    "a an the of is was who what where when why how in on to and"
  ).split(" "),
);

const segmenter = new Intl.Segmenter("zh", { granularity: "word" });

/** Passages hold no such numbers, and those of chapter 37 stand in 137 too. */
export const CHAPTER_NUMBER = /第\s*[0-9０-９零〇一二两三四五六七八九十百千]+\s*[章回节]/g;

export interface SearchTerms {
  /** The query as a whole. */
  phrase: string;
  /** Those that say what it is about. */
  words: string[];
  /** Words of a single character. They say little, so they are looked for only where nothing else is found. */
  characters: string[];
}

export function searchTerms(query: string): SearchTerms {
  const phrase = query
    .replace(/["*:\p{Cc}]/gu, " ")
    .replace(/\s+/g, " ")
    .trim();
  const { words, characters } = contentWords(phrase.replace(CHAPTER_NUMBER, " "));
  const distinct = (terms: readonly string[]) => [...new Set(terms)].filter((term) => term !== phrase);
  return {
    phrase,
    words: distinct(words).slice(0, MOST_WORDS),
    characters: distinct(characters).slice(0, MOST_WORDS),
  };
}

/** Names that no dictionary has come in single characters, one behind the other. */
function contentWords(phrase: string): Omit<SearchTerms, "phrase"> {
  const words: string[] = [];
  const characters: string[] = [];
  let name = "";
  const endName = () => {
    if ([...name].length > 1) words.push(name);
    else if (name !== "") characters.push(name);
    name = "";
  };
  for (const { segment, isWordLike } of segmenter.segment(phrase)) {
    const isContent = isWordLike && !FUNCTION_WORDS.has(segment.toLowerCase());
    if (isContent && [...segment].length === 1) {
      name += segment;
    } else {
      endName();
      if (isContent) words.push(segment);
    }
  }
  endName();
  return { words, characters };
}

/*
 * Answers the questions about craft: labels for a chapter, findings with evidence, the card made
 * of a finding, and a portrait of the style. Labels come from the shared vocabularies, picked by
 * paragraph number, so different chapters show different values without any chance in it. Evidence
 * is a paragraph range with a quotation from that place. Where the material offers nothing to
 * cite, the functions fall back to empty lists or set phrases.
 */
import {
  DECON_EMOTIONAL_BEATS,
  DECON_HOOK_TYPES,
  DECON_PLOT_PHASES,
  DECON_STYLE_SECTION_KEYS,
  DECON_TRANSITION_TYPES,
} from "@tessary/shared-contracts";
import { anchor, inTurn, lineAfter, paragraphsOf, quoteFrom, spread } from "./read-prompt";

/**
 * The slices let short chapters pass: with two paragraphs there is a hook and two beats, but no
 * transition and no highlight. With none, the lists are empty and the plot phase is the first in
 * its vocabulary.
 */
export function labelChapter(material: string) {
  const paragraphs = paragraphsOf(material);
  const chosen = spread(paragraphs, 5);
  const [first] = chosen;
  const last = chosen.at(-1);
  // Sorting is stable, so among equally long paragraphs the earliest is taken. It works on a copy,
  // and the order of the paragraphs stays as it was.
  const longest = paragraphs.toSorted((a, b) => b.text.length - a.text.length).slice(0, 1);
  return {
    hooks: chosen.slice(-1).map((it) => ({ type: inTurn(DECON_HOOK_TYPES, it.number), ...anchor(it) })),
    transitions: chosen.slice(2, 3).map((it) => ({ type: inTurn(DECON_TRANSITION_TYPES, it.number), ...anchor(it) })),
    emotionalBeats: chosen.map((it, at) => ({ beat: inTurn(DECON_EMOTIONAL_BEATS, it.number + at), ...anchor(it) })),
    plotPhase: inTurn(DECON_PLOT_PHASES, last?.number ?? 0),
    highlightSpans: chosen.slice(3, 4).map((it) => anchor(it)),
    expositionSpans: longest.map((it) => anchor(it)),
    arcBoundary: first?.text.includes("？") ? { isCandidate: true, confidence: 0.8, signal: "有人上门来问" } : null,
  };
}

/** One finding becomes a craft card, the others do not. Speaks in the first word of the vocabulary that it is given. */
export function findCraft(prompt: string, material: string) {
  // Takes the line below the vocabulary heading up to its full-width colon; without such a heading
  // a general word stands in.
  const word = prompt.match(/【[^\n]*受控词表[^\n]*】\n([^：\n]+)：/)?.[1] ?? "手法";
  const marked = paragraphsOf(material).map((paragraph) => anchor(paragraph));
  // Some prompts show earlier quotations instead of marked paragraphs. Their ranges include the
  // last paragraph, so P3–P5 becomes start 3 and end 6.
  const quoted = [...material.matchAll(/「([^「」]+)」@P(\d+)–P(\d+)/g)].map(([, quote = "", from, to]) => ({
    paraRange: { start: Number(from), end: Number(to) + 1 },
    quote: quoteFrom(quote),
  }));
  const citable = marked.length > 0 ? marked : quoted;
  // Each vocabulary looks elsewhere first, or all dimensions would teach the same card.
  const first = citable[word.charCodeAt(0) % citable.length];
  // The comparison is by identity, which works because spreading hands on the same objects. The
  // first of the others joins the main finding as second evidence, and the rest become findings of
  // their own.
  const others = spread(citable, 3).filter((evidence) => evidence !== first);
  // With nothing to cite, the remainder by zero above is NaN, the lookup gives undefined, and this
  // is the way out.
  if (!first) return { findings: [], synthesis: "没有看得见原文的地方。" };
  return {
    findings: [
      {
        insight: `${word}落在「${first.quote}」这一句上`,
        elaboration: "作者没有解释，只让人物做了一件小事。读者自己补上了原因，所以记得住。",
        evidence: [first, ...others.slice(0, 1)],
        craftHint: { termHint: `用小事带出${word}`, tags: [word] },
      },
      ...others.slice(1).map((evidence) => ({
        insight: `${word}在「${evidence.quote}」又来了一次`,
        elaboration: "同一种写法隔了一段再用。读者已经认得它，反应来得更快。",
        evidence: [evidence],
        craftHint: null,
      })),
    ],
    synthesis: `这里的${word}靠两三处小动作撑着。`,
  };
}

/** Files the claim under the first term of the suggested category, or proposes the suggested term. */
export function condenseFinding(material: string) {
  const insight = lineAfter(material, "结论：") ?? "";
  const hinted = lineAfter(material, "- 建议大类：");
  const terms = [...material.matchAll(/^([\w-]+) \| (\w+) \| .+$/gm)];
  // If no term has the suggested category, the first term in the list serves. Only an empty list
  // leaves the id undefined, and then the reply proposes a term instead of naming one.
  const [, termId, category] = terms.find(([, , of]) => of === hinted) ?? terms[0] ?? [];
  const proposedTerm = { category: "qidaigan", name: lineAfter(material, "- 词目提示：") ?? "小动作" };
  return {
    ...(termId ? { category, termId } : { proposedTerm }),
    condensed: `写这一类场面时照着做：${insight}。`,
    points: ["先写动作", "不写原因"],
    scenarios: [],
    counterexamples: [],
    tags: ["拆书"],
    confidence: 0.8,
  };
}

/**
 * The reply leaves these section keys out.
 */
const SECTIONS_MADE_BY_CODE = ["stats", "excerpt", "appendix"];

export function portrayStyle(material: string) {
  const samples = [...material.matchAll(/^〔(.+?)〕(.+)$/gm)].map(
    ([, place, text = ""]) => `${place}「${quoteFrom(text)}」`,
  );
  // Samples are dealt out in turn: with three of them, the fourth section cites the first again.
  // With none, each section points to the statistics.
  const keys = DECON_STYLE_SECTION_KEYS.filter((key) => !SECTIONS_MADE_BY_CODE.includes(key));
  const sections = keys.map((key, position) => [
    key,
    `多用短句，让动作先于解释。见${samples[position % Math.max(1, samples.length)] ?? "统计"}。`,
  ]);
  return { sections: Object.fromEntries(sections) };
}

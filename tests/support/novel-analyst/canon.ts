/*
 * Answers the questions about settings, characters and the order of events by cutting the material
 * with patterns and filling fixed phrases with what it finds. Whatever is quoted is taken from the
 * material itself, so a reply can be checked against the book. The functions share no state, and
 * the same material gives the same reply.
 */
import { firstMentions, type KnownNames } from "./known-names";
import { paragraphsOf, quoteFrom, rangeOf } from "./read-prompt";

/** Of a longer paragraph the prompt leaves out the middle, and a quotation must not reach over the gap. */
const WHOLE_BEGINNING = 300;

export function collectSettings(material: string, names: KnownNames) {
  const entries = new Map<string, object>();
  for (const paragraph of paragraphsOf(material).slice(0, 6)) {
    const beginning = { ...paragraph, text: paragraph.text.slice(0, WHOLE_BEGINNING) };
    // Mentions come in the order of the known names, not of the text: if two places stand in one
    // paragraph, the one listed earlier wins.
    const mention = firstMentions([beginning], names).find(({ type }) => type === "place" || type === "organization");
    const quote = quoteFrom(beginning.text, mention?.name);
    const name = mention?.name ?? quote.slice(0, 8);
    // Keyed by name, so a place met again replaces its earlier entry and no name is sent twice.
    entries.set(name, { name, summary: `书里写到：${quote}`, paraRanges: [rangeOf(paragraph)], quote });
  }
  return { entries: [...entries.values()] };
}

export function drawPortraits(material: string) {
  // What stands before the first heading is dropped; each later piece is one character.
  const [, ...blocks] = material.split("【角色】");
  return {
    characters: blocks.map((block) => {
      const name = block.split(/（别名：|\n/)[0]?.trim();
      const excerpt = quoteFrom(block.match(/摘录1：(.+)/)?.[1] ?? "") || null;
      return {
        name,
        identity: excerpt && `出场时：${excerpt}`,
        speechPattern: "句子短，不爱解释",
        traits: [
          { name: "认死理", mutability: "immutable", note: excerpt },
          { name: "怕生", mutability: "evolvable" },
        ],
        abilities: null,
        arc: null,
        coreTrauma: null,
        pillars: "答应的事要办完",
        voiceAnchors: excerpt,
        antiVoice: "不说漂亮话",
        neverDo: null,
      };
    }),
  };
}

/** Told in order, but for what is spoken of as long past. */
export function dateEvents(material: string) {
  // The position counts flashbacks too: if the second of three events is one, the orders are 1, 0
  // and 3. Gaps are left, but the told order holds.
  const events = [...material.matchAll(/^(e\d+) \| ([^|]+) \| (.+)$/gm)];
  return {
    events: events.map(([, id, chapter = "", what = ""], position) =>
      /当年|从前|那年/.test(what)
        ? { id, storyTimeLabel: "多年前", timeOrder: 0, device: "flashback" }
        : { id, storyTimeLabel: `${chapter.trim()}当天`, timeOrder: position + 1 },
    ),
  };
}

export function acceptFlashbacks(material: string) {
  return [...material.matchAll(/^(e\d+) \|/gm)].map(([, id]) => ({ id, intentional: true }));
}

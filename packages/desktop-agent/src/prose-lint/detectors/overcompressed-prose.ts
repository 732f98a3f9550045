/*
 * Counts visible characters, short paragraphs and particles over the paragraphs in the rule's
 * layer, then tests four conditions together: length, number of paragraphs, share of short ones
 * and particle rate. All must hold, and the chapter gets at most one finding, at the start of the
 * first counted paragraph.
 */
import type { HandlerFinding, HandlerScanContext } from "./handler-context";
import { anchoredFinding, proseParagraphs } from "./prose-paragraphs";
import { oneDecimal, percent, perThousand } from "./rates";

const OVERCOMPRESSED_MIN_CHARS = 1200;
const OVERCOMPRESSED_MIN_PARAS = 45;
const OVERCOMPRESSED_SHORT_MAX_CHARS = 15;
const OVERCOMPRESSED_SHORT_RATIO = 0.58;
const OVERCOMPRESSED_PARTICLE_PER_KILO = 85;
const OVERCOMPRESSED_PARTICLE_PATTERN = /[的了就着过呢吧啊呀嘛]/g;
/** An announcement of a system or the like. */
const BRACKETED_BLOCK = /^【[^】]+】$/;

/** A chapter cut down to many tiny paragraphs, with hardly a particle left to connect them. */
export function findOvercompressedProse(context: HandlerScanContext): HandlerFinding[] {
  // The test takes the whole line, not its layer. A line with two blocks, or with words beside
  // one, is not left out here.
  const paragraphs = proseParagraphs(context).filter(({ line }) => !BRACKETED_BLOCK.test(line.text.trim()));
  const [first] = paragraphs;
  if (!first) return [];
  let chars = 0;
  let short = 0;
  let particles = 0;
  for (const { text, visibleChars } of paragraphs) {
    chars += visibleChars;
    if (visibleChars <= OVERCOMPRESSED_SHORT_MAX_CHARS) short++;
    particles += text.match(OVERCOMPRESSED_PARTICLE_PATTERN)?.length ?? 0;
  }
  // Neither division meets a zero: an empty list has returned already, and each paragraph has a
  // visible character.
  const shortShare = short / paragraphs.length;
  const particleRate = perThousand(particles, chars);
  const isOvercompressed =
    chars >= OVERCOMPRESSED_MIN_CHARS &&
    paragraphs.length >= OVERCOMPRESSED_MIN_PARAS &&
    shortShare >= OVERCOMPRESSED_SHORT_RATIO &&
    particleRate < OVERCOMPRESSED_PARTICLE_PER_KILO;
  if (!isOvercompressed) return [];
  const shape = `叙述段 ${paragraphs.length} 个，其中 ${short} 个≤15字（${percent(shortShare)}）`;
  return anchoredFinding(context, first.offsetAt(0), `${shape}，自然连接 ${oneDecimal(particleRate)}/千字偏少`);
}

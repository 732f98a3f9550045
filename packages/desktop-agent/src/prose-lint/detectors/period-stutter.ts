import { visibleLength } from "../scan/visible-characters";
import type { HandlerFinding, HandlerScanContext } from "./handler-context";
import { anchoredFinding, proseParagraphs } from "./prose-paragraphs";
import { splitSentenceSpans } from "./sentence-spans";

const STUTTER_MIN_RUN = 6;
/** In visible characters. */
const STUTTER_MAX_SENTENCE = 5;

/** "他走了。她笑了。门开了。…": short sentences in a row without a breath between them, over paragraphs as well. */
export function findPeriodStutter(context: HandlerScanContext): HandlerFinding[] {
  const findings: HandlerFinding[] = [];
  /** Where the short sentences of the current run start. */
  let run: number[] = [];
  const endRun = () => {
    const [first] = run;
    if (first !== undefined && run.length >= STUTTER_MIN_RUN) {
      findings.push(...anchoredFinding(context, first, `连续 ${run.length} 个短句无呼吸`));
    }
    run = [];
  };
  const paragraphs = new Map(proseParagraphs(context).map((paragraph) => [paragraph.line, paragraph]));
  for (const line of context.lines) {
    if (line.text.trim() === "") continue;
    const paragraph = paragraphs.get(line);
    if (!paragraph) {
      endRun();
      continue;
    }
    for (const sentence of splitSentenceSpans(paragraph.text)) {
      const length = visibleLength(sentence.text);
      if (length > STUTTER_MAX_SENTENCE) endRun();
      else if (length > 0) run.push(paragraph.offsetAt(sentence.start));
    }
  }
  endRun();
  return findings;
}

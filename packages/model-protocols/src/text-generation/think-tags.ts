import type { GenerationDelta } from "../delta-callback";

/** Where models without a field for it write their reasoning: between these, in the answer itself. */
const REASONING_TAG = "think";
const OPENING = `<${REASONING_TAG}>`;
const CLOSING = `</${REASONING_TAG}>`;

/** Takes the reasoning out of an answer that arrives in pieces. The tags belong to neither. */
export class ThinkTagSplitter {
  /** Text that may be the beginning of a tag. */
  private held = "";
  private isThinking = false;

  push(piece: string): GenerationDelta[] {
    const deltas: GenerationDelta[] = [];
    let rest = this.held + piece;
    for (let at = rest.indexOf(this.awaitedTag); at !== -1; at = rest.indexOf(this.awaitedTag)) {
      deltas.push(this.delta(rest.slice(0, at)));
      rest = rest.slice(at + this.awaitedTag.length);
      this.isThinking = !this.isThinking;
    }
    const settled = rest.length - lengthOfBegunTag(rest, this.awaitedTag);
    this.held = rest.slice(settled);
    return [...deltas, this.delta(rest.slice(0, settled))].filter(({ delta }) => delta !== "");
  }

  /** What was held back turned out to be plain text. */
  end(): GenerationDelta[] {
    const { held } = this;
    this.held = "";
    return held ? [this.delta(held)] : [];
  }

  private get awaitedTag(): string {
    return this.isThinking ? CLOSING : OPENING;
  }

  private delta(delta: string): GenerationDelta {
    return { type: this.isThinking ? "reasoning" : "text", delta };
  }
}

function lengthOfBegunTag(text: string, tag: string): number {
  for (let length = Math.min(tag.length - 1, text.length); length > 0; length--) {
    if (text.endsWith(tag.slice(0, length))) return length;
  }
  return 0;
}

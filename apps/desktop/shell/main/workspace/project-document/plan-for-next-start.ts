import { createHash } from "node:crypto";
import { mkdirSync, type Stats, statSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { fileState } from "./recent-documents";

/** A long document as a page gets it. */
export interface PlanForPage {
  file: string;
  /** Of the file that it was read from, with the time of its last change: see `planState`. */
  state: string;
  /** None of them holds a line break. */
  parts: readonly Uint8Array[];
}

export type PlanForNextStart = ReturnType<typeof createPlanForNextStart>;

/**
 * Keeps the long plan that was open last as its page got it: to read it anew takes seconds, in which the author would wait
 * for the chapters. `program` is the built file that reads plans; what another build has kept does not count.
 */
export function createPlanForNextStart(place: string, program: string) {
  /** Says in one that these are the parts, whole, of just this plan. */
  const sealOf = ({ file, state, parts }: PlanForPage): string => {
    const builtAt = statSync(program, { throwIfNoEntry: false })?.mtimeMs;
    const hash = createHash("sha256").update(JSON.stringify([builtAt, file, state]));
    for (const part of parts) hash.update(part).update("\n");
    return hash.digest("hex");
  };
  let isFirst = true;
  let keptState: string | undefined;

  return {
    /** For the first who asks after the start, and only while the file is what it was. */
    async find(file: string, state: string): Promise<PlanForPage | undefined> {
      if (!isFirst) return undefined;
      isFirst = false;
      const kept = await readFile(place).catch(() => undefined);
      const [seal, ...parts] = kept ? linesOf(kept) : [];
      if (!seal) return undefined;
      const plan = { file, state, parts };
      if (seal.toString() !== sealOf(plan)) return undefined;
      keptState = state;
      return plan;
    },

    /** Written in one go, since the program is about to end. Half a file is as good as none. */
    keep(plan: PlanForPage): void {
      if (plan.state === keptState) return;
      mkdirSync(dirname(place), { recursive: true });
      writeFileSync(place, Buffer.concat([sealOf(plan), ...plan.parts].flatMap((line) => [Buffer.from(line), BREAK])), {
        mode: 0o600,
      });
      keptState = plan.state;
    },
  };
}

/** Programs that copy a file over another give it any time of writing, but not the time of its last change. */
export const planState = (stats: Stats): string => `${fileState(stats)} ${stats.ctimeMs}`;

const BREAK = Buffer.from("\n");

function linesOf(text: Buffer): Buffer[] {
  const lines: Buffer[] = [];
  for (let from = 0, end = text.indexOf(BREAK); end !== -1; from = end + 1, end = text.indexOf(BREAK, from)) {
    lines.push(text.subarray(from, end));
  }
  return lines;
}

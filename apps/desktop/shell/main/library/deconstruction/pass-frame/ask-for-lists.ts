import { askInBatches } from "./ask-in-batches";
import { askTwice } from "./ask-twice";
import type { DeconQuestion } from "./budgeted-call";
import type { DeconUnit } from "./run-unit";

export interface ListsForm<Part, Reply> {
  question(part: Part): DeconQuestion;
  /** Undefined for a reply that is no such object. */
  parse(text: string): Reply | undefined;
  /** More items than this are no answer but a fault. */
  limit: number;
  /** Ends the unit when the second reply cannot be read either. */
  unreadable: string;
  /** Ends it when the second reply has too many items as well. */
  tooMany(count: number): string;
}

/**
 * Asks about each part of a unit for an object of long lists. A single quotation mark can break such a reply, so that each may
 * be given a second time.
 */
export const askForLists = <Part, Reply extends { itemCount: number }>(
  unit: DeconUnit,
  parts: readonly Part[],
  { question, parse, limit, unreadable, tooMany }: ListsForm<Part, Reply>,
): Promise<{ part: Part; reply: Reply }[]> =>
  askInBatches(unit, parts, async (part) => {
    let fault = unreadable;
    const answer = await askTwice(unit, {
      ...question(part),
      repeats: ["rejected", "empty"],
      parse(text) {
        const reply = parse(text);
        const isTooLong = reply !== undefined && reply.itemCount > limit;
        fault = isTooLong ? tooMany(reply.itemCount) : unreadable;
        return isTooLong ? undefined : reply;
      },
      correction: `注意：上一次的回复没法用。要么不是一个完整的 JSON 对象，要么条目多得离谱。重新输出整个对象：文字里要用引号就写“”，原文里的英文直引号写成 \\"，条目不超过 ${limit} 条。`,
      rejected: unreadable,
      warning: "decon: reply cannot be read or has too many items - asking once more",
    });
    if (answer.ok) return { part, reply: answer.reply };
    throw answer.kind === "rejected" ? unit.fail(fault) : unit.endOn(answer);
  });

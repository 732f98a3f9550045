import { listOf } from "@tessary/shared-contracts";
import { z } from "zod";

/** Of any length, but not blank. */
export const writtenText = z.string().refine((value) => value.trim() !== "");

const paragraphNumber = z.number().int().min(0);
/** Where an item stands, as models say it. */
export const citation = { paraRange: z.object({ start: paragraphNumber, end: paragraphNumber }), quote: writtenText };

/**
 * How prompts ask for a range. Models count both ends by habit, and the last paragraph would never be cited if its end, which
 * no paragraph bears, seemed forbidden.
 */
export const RANGE_FORM = `{"start":第一段的号,"end":最后一段的号加一}，含头不含尾。只指第 12 段，写 {"start":12,"end":13}；指第 12、13 两段，写 {"start":12,"end":14}。从 12 写到 12 是空的，这一条就作废。只能指输入里用【P…】标出的段落；加一得来的 end 没有标出，也照写。`;

/** How prompts ask for the place of an item. */
export const CITATION_FORM = `- paraRange 写成 ${RANGE_FORM}
- quote 从这个范围里逐字抄一小段有代表性的话，六到三十个字，连标点照抄；不改写，不加省略号，不把两处的话拼在一起。`;

type Lists<Schemas extends Record<string, z.ZodType>> = { [List in keyof Schemas]: z.output<Schemas[List]>[] };

/** Reads the lists of a reply. Of each whatever can be used is taken. */
export function readCitedItems<Schemas extends Record<string, z.ZodType>>(
  answer: Record<string, unknown>,
  schemas: Schemas,
) {
  let droppedMalformed = 0;
  let itemCount = 0;
  const lists = Object.entries(schemas).map(([list, schema]) => {
    const items = listOf(answer[list]);
    const taken = items.flatMap((item) => schema.safeParse(item).data ?? []);
    droppedMalformed += items.length - taken.length;
    itemCount += taken.length;
    return [list, taken];
  });
  return {
    lists: Object.fromEntries(lists) as Lists<Schemas>,
    /** Items of a shape that cannot be used. */
    droppedMalformed,
    /** All others. */
    itemCount,
  };
}

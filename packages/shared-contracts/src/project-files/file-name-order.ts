import { HANZI_NUMERAL_CLASS, parseChapterHeadingNumber } from "../text-segments/heading-number";

/** The order of names in listings, as a reader counts: "第9章" stands before "第10章", and "第一章" before "第二章". */
export function compareFileNames(one: string, other: string): number {
  collator ??= new Intl.Collator(undefined, { numeric: true });
  return collator.compare(inDigits(one), inDigits(other)) || collator.compare(one, other);
}

const HAN_NUMBER = new RegExp(`^第[${HANZI_NUMERAL_CLASS}]{1,8}(?=[卷部章回节集话])`);

/** Sorting asks for each of them many times. */
const digitsOf = new Map<string, string>();

const inDigits = (name: string): string =>
  name.replace(HAN_NUMBER, (numbered) => {
    const number = numbered.slice(1);
    const digits = digitsOf.get(number) ?? `第${parseChapterHeadingNumber(number) ?? number}`;
    digitsOf.set(number, digits);
    return digits;
  });

/** Made when it is needed: the first one of a page holds up its start. */
let collator: Intl.Collator | undefined;

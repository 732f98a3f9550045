/** The order of names in listings, as a reader counts: "第9章" stands before "第10章". */
export function compareFileNames(one: string, other: string): number {
  collator ??= new Intl.Collator(undefined, { numeric: true });
  return collator.compare(one, other);
}

/** Made when it is needed: the first one of a page holds up its start. */
let collator: Intl.Collator | undefined;

/** The order of names in listings, as a reader counts: "第9章" stands before "第10章". */
export const compareFileNames = new Intl.Collator(undefined, { numeric: true }).compare;

/** A page or document with fewer characters is a picture of text, and not the text. */
export const SCANNED_PAGE_CHAR_THRESHOLD = 50;

export const countNonBlank = (text: string): number => text.replace(/\s+/g, "").length;

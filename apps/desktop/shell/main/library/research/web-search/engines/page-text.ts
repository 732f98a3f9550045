/** As a browser shows it: in one line. */
export const collapseWs = (text = ""): string => text.replace(/\s+/g, " ").trim();

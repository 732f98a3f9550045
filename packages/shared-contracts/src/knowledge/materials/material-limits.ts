/** Longest display name of a material, after trimming. */
export const MATERIAL_NAME_MAX_CHARS = 200;

/** What an online import keeps of a page's text; the rest is cut off with a note. */
export const ONLINE_IMPORT_MAX_TEXT_CHARS = 400_000;

/** Most addresses in one online import. */
export const MATERIAL_ONLINE_IMPORT_MAX_BATCH = 20;

/** Kinds of online sources, in the order in which they are offered. */
export const MATERIAL_ONLINE_CATEGORIES = ["community-wiki", "criticism", "author-interview", "other"] as const;
export type MaterialOnlineCategory = (typeof MATERIAL_ONLINE_CATEGORIES)[number];

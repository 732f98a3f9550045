/** "12,345", as both languages of the window write it. The browser's own formatting holds up the first page that asks it. */
export const formatCount = (count: number): string => String(count).replace(/\B(?=(?:\d{3})+$)/g, ",");

/** With a comma between every three digits, in every language. */
export const formatTokenCount = (count: number): string => String(count).replace(/\B(?=(\d{3})+(?!\d))/g, ",");

/** "localhost:8000" alone can be parsed too, but leads nowhere. */
export const isWebAddress = (text: string): boolean => /^\s*https?:\/\//i.test(text) && URL.canParse(text);

/** Lower-case letters and digits that keep apart what is made in the same millisecond. Never a secret. */
export const randomLetters = (count: number): string =>
  Array.from({ length: count }, () => Math.floor(Math.random() * 36).toString(36)).join("");

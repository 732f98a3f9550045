/** What stands under a text that a tool fetched: where it comes from and when it was fetched, with remarks in between. */
export const sourceLines = (url: string, ...remarks: string[]): string[] => [
  "---",
  `来源: ${url}`,
  ...remarks,
  `检索日期: ${new Date().toISOString().slice(0, 10)}`,
];

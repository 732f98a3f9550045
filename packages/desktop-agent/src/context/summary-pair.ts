/** What the model answers to a summary, so that the next message may be a user's again. */
export const SUMMARY_PAIR_ACK = "Understood. I will continue based on the context above.";

/** Stands in a conversation for the part that was summarised. */
export function summaryPairText(summary: string): string {
  return `<history_summary readonly="true">\n${summary}\n</history_summary>`;
}

/**
 * Work on texts that takes too long, or texts from strangers that could take everything, for the main process to do it
 * itself. It runs in a thread of its own, which has only `input`.
 */
export interface TextJob<Input, Answer> {
  name: string;
  /** Leaves nothing in memory. The start of a new thread after it would take half a second for nothing. */
  isLight?: true;
  /** Answers are fetched one by one, so that whoever takes over a long one in portions can do other things in between. */
  answers(input: Input): Iterable<Answer> | AsyncIterable<Answer>;
}

/** What the thread hears: a job to begin, or that the next answer is wanted. */
export type ThreadRequest = { job: string; input: unknown } | "next";
export type ThreadReply = { answer: unknown } | { error: unknown } | { limit: string } | "done";

/** The text asks for more memory or time than any honest one needs. */
export class TextLimitError extends Error {
  override readonly name = "TextLimitError";
}

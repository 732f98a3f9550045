/** How the main process refuses what a page asked for. Without a message the code says enough. */
export interface Refused<Code extends string> {
  ok: false;
  error: Code;
  message?: string;
}

export const refuse = <Code extends string>(error: Code, message?: string): Refused<Code> => ({
  ok: false,
  error,
  ...(message !== undefined && { message }),
});

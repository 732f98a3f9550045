import type { Response } from "undici";

const MEGABYTE = 1024 * 1024;
/** The longest answer that is taken. Pictures come in this size, text never does. */
export const ANSWER_LIMIT_BYTES = 64 * MEGABYTE;

export const tooLongAnswer = `Provider's answer is longer than ${ANSWER_LIMIT_BYTES / MEGABYTE} MB and was not read to its end`;

/** The body up to a limit: a server can send without end. Nothing of the rest is received. */
export async function readBody(
  response: Response,
  limitBytes: number,
): Promise<{ bytes: Uint8Array; isWhole: boolean }> {
  const pieces: Uint8Array[] = [];
  let left = limitBytes;
  // Leaving the loop closes the connection.
  for await (const piece of response.body ?? []) {
    pieces.push(piece.subarray(0, left));
    left -= piece.length;
    if (left < 0) break;
  }
  return { bytes: Buffer.concat(pieces), isWhole: left >= 0 };
}

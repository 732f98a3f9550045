import { EncodedReply, encodeReply } from "@tessary/desktop-host";
import { batchesOf } from "@tessary/shared-contracts";
import { mapInTurns } from "../in-turns";

const ROWS_AT_ONCE = 500;

/** For a reply whose `lists` can hold rows by the thousand: the page takes them in bit by bit, and answers its author. */
export async function replyInPieces<Reply extends object>(
  reply: Reply,
  lists: readonly { [Name in keyof Reply]: Reply[Name] extends readonly unknown[] ? Name : never }[keyof Reply][],
): Promise<EncodedReply> {
  const pieces = lists.flatMap((name) =>
    batchesOf(reply[name] as readonly unknown[], ROWS_AT_ONCE).map((rows) => ({ place: [String(name)], rows })),
  );
  const ahead = await mapInTurns(pieces, ({ place, rows }) => ({ place, items: encodeReply(rows) }));
  return new EncodedReply(encodeReply({ ...reply, ...Object.fromEntries(lists.map((name) => [name, []])) }), ahead);
}

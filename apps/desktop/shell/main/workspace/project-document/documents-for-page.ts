/*
 * Hands a page the bytes of a document, or of its chapter list alone, as files.ahead encoded them.
 * Both requests pass through one guard: it finishes interrupted moves in the folder, looks at the
 * file, and reads only if that file is neither still arriving nor cut off. A failure on the way is
 * logged and becomes the same undefined.
 */
import { type Stats, statSync } from "node:fs";
import { dirname } from "node:path";
import { EncodedReply } from "@tessary/desktop-host";
import type { Logger } from "../../ground/logging/process-logger";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import type { FileMoves } from "../local-history/move-into-place";
import type { DocumentFiles } from "./document-files";

interface DocumentsForPageNeeds {
  files: DocumentFiles;
  arrivingFiles: ArrivingFiles;
  fileMoves: FileMoves;
  log: Logger;
}

/** Long and sound documents, encoded where they were read. For any other there is nothing: whoever asks loads it. */
export function createDocumentsForPage({ files, arrivingFiles, fileMoves, log }: DocumentsForPageNeeds) {
  const isUnfinished = (file: string, stats: Stats | undefined) =>
    arrivingFiles.isArriving(file, stats) || files.isCutOff(file, stats);

  const encoded = async (
    file: string,
    read: () => Promise<EncodedReply | undefined>,
  ): Promise<EncodedReply | undefined> => {
    try {
      // Has to come before statSync, so that the check and the read both meet the folder as the
      // moves leave it.
      fileMoves.finishInterruptedMoves(dirname(file));
      // A missing file gives undefined stats, not an exception. Without the await, a rejected read
      // would slip past this catch.
      return isUnfinished(file, statSync(file, { throwIfNoEntry: false })) ? undefined : await read();
    } catch (err) {
      log.warn({ file, err }, "project document could not be encoded beside other work");
      return undefined;
    }
  };

  return {
    whole: (file: string) =>
      encoded(file, async () => {
        const document = await files.ahead.readForPage(file);
        return document && new EncodedReply(document.parts, document.ahead);
      }),

    /** The list of its chapters alone, ahead of the whole. */
    chapters: (file: string) =>
      encoded(file, async () => {
        const chapters = await files.ahead.readChaptersForPage(file);
        return chapters && new EncodedReply(chapters);
      }),
  };
}

import { type Stats, statSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import type { Logger } from "../../ground/logging/process-logger";
import { TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ArrivingFiles } from "../folder-watching/arriving-files";
import { type EncodedDocument, encodeForPage } from "./encode-for-page";
import { type PlanForNextStart, type PlanForPage, planState } from "./plan-for-next-start";
import { readAside } from "./read-aside";
import { type DocumentReading, isSound, readDocumentFile, type SoundReading } from "./read-document";
import { readDocumentJob } from "./read-document-job";
import { fileState, type RecentDocuments } from "./recent-documents";

/** A shorter document is read in place within a moment. */
const LONG_DOCUMENT_BYTES = 512 * 1024;
/** The window comes up with the plan of the last start: to read a long one beside that would cost the author half a second. */
const PAGE_FIRST_MS = 3000;

interface ReadAheadNeeds {
  recent: RecentDocuments;
  /** Gets each sound document. */
  takeOver(file: string, stats: Stats, reading: SoundReading): void;
  arrivingFiles: Pick<ArrivingFiles, "isArriving">;
  planForNextStart: PlanForNextStart;
  textThreads: TextThreads;
  log: Logger;
}

/** Reads long documents before they are loaded, so that the load, which everything else waits for, takes no time. */
export function createReadAhead(needs: ReadAheadNeeds) {
  const { recent, takeOver, arrivingFiles, planForNextStart, textThreads, log } = needs;
  const underWay = new Map<string, { isEncoded: Promise<void>; isWhole: Promise<void> }>();
  /** The last long document as a page gets it; those of further projects are not worth their memory. */
  let forPage: PlanForPage | undefined;
  /** Of its file, as this application has saved it last. */
  let savedState: string | undefined;
  /** By file: the texts of fields that a save will not change are still to come. */
  const preparingSaves = new Map<string, Promise<void>>();
  /** These are for the load to put right, which is due next. */
  const damaged = new Map<string, { state: string; reading: DocumentReading | undefined }>();

  const read = async (file: string, onEncoded: () => void): Promise<void> => {
    try {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats || stats.size < LONG_DOCUMENT_BYTES || recent.get(file, stats)) return;
      if (arrivingFiles.isArriving(file, stats)) return;
      const state = fileState(stats);
      if (damaged.get(file)?.state === state) return;
      const onForPage = (document: EncodedDocument) => {
        if (planState(statSync(file)) === planState(stats)) forPage = { file, state: planState(stats), document };
        onEncoded();
      };
      const kept = await planForNextStart.find(file, planState(stats));
      if (kept) {
        onForPage(kept.document);
        await pause(PAGE_FIRST_MS, undefined, { ref: false });
        return await read(file, onEncoded); // whatever it holds by now
      }
      const readFile = () => readAside(textThreads, file, onForPage);
      // Once more before the text is blamed: a computer that slept in between seems to have taken hours for it.
      const { reading, isReadyToSave } = await readFile().catch(readFile).catch(refusalOfTooLong);
      preparingSaves.set(file, isReadyToSave);
      void isReadyToSave.then(() => preparingSaves.get(file) === isReadyToSave && preparingSaves.delete(file));
      if (fileState(statSync(file)) !== state) return;
      if (isSound(reading)) takeOver(file, stats, reading);
      else damaged.set(file, { state, reading });
    } catch (err) {
      log.warn({ file, err }, "project document could not be read ahead");
    }
  };

  const findDamaged = (file: string, stats: Stats): DocumentReading | undefined => {
    const known = damaged.get(file);
    return known?.state === fileState(stats) ? known.reading : undefined;
  };

  const begin = (file: string) => {
    let isWhole = Promise.resolve();
    const isEncoded = new Promise<void>((resolve) => {
      isWhole = read(file, resolve).finally(() => {
        underWay.delete(file);
        resolve();
      });
    });
    const reading = { isEncoded, isWhole };
    underWay.set(file, reading);
    return reading;
  };
  const readingOf = (file: string) => underWay.get(file) ?? begin(file);

  const findForPage = (file: string, stats: Stats) =>
    forPage?.file === file && forPage.state === planState(stats) ? forPage.document : undefined;

  return {
    /** Never fails: what could not be read ahead is read by the load. */
    readAhead: (file: string): Promise<void> => readingOf(file).isWhole,

    /** In place. */
    readShort(file: string): void {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats || stats.size >= LONG_DOCUMENT_BYTES || recent.get(file, stats)) return;
      if (arrivingFiles.isArriving(file, stats)) return;
      const reading = readDocumentFile(file);
      if (isSound(reading)) takeOver(file, stats, reading);
      else damaged.set(file, { state: fileState(stats), reading });
    },

    /** For whoever will load and save. */
    async prepareSave(file: string): Promise<void> {
      await readingOf(file).isWhole;
      await preparingSaves.get(file);
    },

    /** What a page gets of a long document, as soon as it is ready. Nothing where the load has to see the file first. */
    async readForPage(file: string): Promise<EncodedDocument | undefined> {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats || stats.size < LONG_DOCUMENT_BYTES) return undefined;
      const ready = findForPage(file, stats);
      if (ready) return ready;
      if (!recent.get(file, stats)) {
        await readingOf(file).isEncoded;
        return findForPage(file, stats);
      }
      // Saved since it was read.
      for await (const answer of textThreads.answers(readDocumentJob, file)) {
        if (!("forPage" in answer) || planState(statSync(file)) !== planState(stats)) break;
        forPage = { file, state: planState(stats), document: answer.forPage };
        return answer.forPage;
      }
      return undefined;
    },

    /** The list of its chapters alone, while the page waits for the whole. */
    async readChaptersForPage(file: string): Promise<readonly Uint8Array[] | undefined> {
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats || stats.size < LONG_DOCUMENT_BYTES) return undefined;
      if (!findForPage(file, stats) && !recent.get(file, stats)) await readingOf(file).isEncoded;
      return findForPage(file, stats)?.chapters;
    },

    /** For the end of the program. */
    keepForNextStart(): void {
      if (!forPage) return;
      const { file } = forPage;
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats) return;
      const state = planState(stats);
      // On most days it was saved since the page got it.
      const saved = savedState === state ? recent.get(file, stats) : undefined;
      const document = forPage.state === state ? forPage.document : saved && encodeForPage(saved);
      if (document) planForNextStart.keep({ file, state, document });
    },

    noteSaved(file: string, stats: Stats): void {
      if (file === forPage?.file) savedState = planState(stats);
    },

    findDamaged,

    /** Also one that was read in place: the load then need not read it again. */
    keepDamaged: (file: string, stats: Stats, reading: DocumentReading | undefined) =>
      void damaged.set(file, { state: fileState(stats), reading }),

    takeDamaged(file: string, stats: Stats): DocumentReading | undefined {
      const reading = findDamaged(file, stats);
      damaged.delete(file);
      return reading;
    },
  };
}

/** Such a text was made to do harm. To read it in place would take the whole application down. */
function refusalOfTooLong(error: unknown): Awaited<ReturnType<typeof readAside>> {
  if (!(error instanceof TextLimitError)) throw error;
  return { reading: { refusal: error.message, isReadable: false }, isReadyToSave: Promise.resolve() };
}

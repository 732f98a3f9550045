/*
 * Times the canon pass over a book of 3,000 chapters with 4,000 people and 4,400 places, and
 * before it the search for names in the book's paragraphs. Entities and chapter facts are written
 * straight into the records, and the desk answers in the model's place. The canon is built in one
 * run, then the pass goes again over the finished result.
 */
import { join } from "node:path";
import type { DeconEntity } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { runDeconP2 } from "../apps/desktop/shell/main/library/deconstruction/canon/canon-pass";
import {
  recallByWords,
  settingNames,
} from "../apps/desktop/shell/main/library/deconstruction/canon/recalled-paragraphs";
import { openPass } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/open-pass";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3000;
const PEOPLE = 4000;
const PLACES = 4400;
const NAMED_IN_CHAPTER = 20;
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({ novel, textThreads });
const { jobId, records } = desk;
const { materialRef, derivedHash } = desk.job();
const { book } = await openPass(jobId, desk.deps, { pass: "p2", unreadable: "" });

/**
 * Stays within the block of CJK ideographs that begins at U+4E00 and has room for more than
 * 20,000.
 */
const han = (at: number) => String.fromCharCode(0x4e00 + (at % 20_000));
/**
 * Person 1 is U+4E07 and U+4E0D, 万不. As 7 and 20,000 share no divisor, the first characters of the
 * 4,000 people differ, and so do their names.
 */
const personAt = (at: number) => `${han(at * 7)}${han(at * 13)}`;
const entityOf = (canonicalName: string, type: DeconEntity["type"]): DeconEntity => ({
  materialRef,
  derivedHash,
  canonicalName,
  type,
  aliases: [],
  mentions: [],
  audit: {},
});
/**
 * Places have a third character, so none can equal a person's name.
 */
const entities = [
  ...Array.from({ length: PEOPLE }, (_, at) => entityOf(personAt(at), "person")),
  ...Array.from({ length: PLACES }, (_, at) => entityOf(`${han(at * 11)}${han(at * 17)}渡`, "place")),
];
records.replaceDeconEntities(materialRef, derivedHash, entities);
records.transaction(() => {
  for (const { index, charStart, charEnd } of book.material.chapters) {
    const { paraStart } = book.blocksOverlapping({ charStart, charEnd });
    // A short span at the chapter's start: 60 characters, set down as one paragraph, whose end is
    // exclusive.
    const span = { chapterIndex: index, charStart, charEnd: charStart + 60, paraStart, paraEnd: paraStart + 1 };
    // One hero is in every chapter, and each chapter has people of its own.
    const names = Array.from({ length: NAMED_IN_CHAPTER }, (_, at) => personAt(at && (index * 7 + at) % PEOPLE));
    // The first name is person 0, the hero, because the && above yields 0 at place 0. Eight names
    // get an event. The ties run from the hero to the next six names, starting at 1 so that he is
    // not tied to himself.
    desk.storeFacts(index, {
      synopsis: "一章的概要",
      entities: names.map((name) => ({ name, type: "person" as const, span })),
      events: names.slice(0, 8).map((name) => ({ what: `${name}到了渡口`, span })),
      relationshipEdges: names.slice(1, 7).map((to) => ({ from: personAt(0), to, kind: "相识", span })),
    });
  }
});
/**
 * Records the entity pass as done for this very text, since its entities were written by hand
 * above.
 */
const state = { jobId, pass: "p1c", unit: "all", outputRef: "entity:all", outputHash: derivedHash };
records.upsertDeconPassState({ ...state, status: "done", updatedAt: "2031-01-01" });

const names = settingNames(entities);
const recall = () => recallByWords(book, ["世界", "王国"], names);
await measure(`find ${PLACES} names in ${book.blocks.length} paragraphs`, recall, { limitMs: 500, rounds: 3 });
record({ name: "… its longest step", took: await longestStep(recall), limitMs: 50 });

// Marks in the question tell which kind is asked for, and the reply is an empty list of that kind.
// The time thus goes into the pass and not into the handling of answers.
desk.answer = ({ user }) => {
  if (user.includes("【角色】")) return '{"characters":[]}';
  return user.includes("e0 |") ? '{"events":[]}' : '{"entries":[]}';
};
/**
 * A pass tells of its failure in the status it returns; throwing keeps a failed run from being
 * recorded as a quick one.
 */
const run = async () => {
  const { status, message } = await runDeconP2(jobId, desk.deps);
  if (status !== "done") throw new Error(message);
};
// The people are stored as a whole or not at all: 7 MB in one transaction.
record({ name: `longest step of the canon of ${PEOPLE} people`, took: await longestStep(run), limitMs: 150 });
// Has to follow the run above, which leaves the finished canon that is passed over here.
await measure("pass over the finished canon", run, { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(run), limitMs: 50 });

desk.close();

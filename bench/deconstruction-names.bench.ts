/*
 * Follows names through the first passes on a long novel: finding them in the text, reading
 * chapters, pairing names that may be one person, and making entities of them. The passes run on
 * one desk, and its answer is changed before each kind of pass to suit what that pass asks for.
 * The pairing and the name search work on made-up names and touch no records. Before the entity
 * pass the chapters get facts full of such names.
 */
import { join } from "node:path";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { clusterDeconAliasCandidates } from "../apps/desktop/shell/main/library/deconstruction/first-passes/alias-pairs";
import { runDeconP1b } from "../apps/desktop/shell/main/library/deconstruction/first-passes/chapter-facts-pass";
import { runDeconP1a } from "../apps/desktop/shell/main/library/deconstruction/first-passes/dictionary-pass";
import { buildDeconEntityObservations } from "../apps/desktop/shell/main/library/deconstruction/first-passes/entity-observations";
import { runDeconP1c } from "../apps/desktop/shell/main/library/deconstruction/first-passes/entity-pass";
import { findNamesInText } from "../apps/desktop/shell/main/library/deconstruction/first-passes/merge-names";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { factsOf } from "../tests/support/deconstruction-products";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3000;
const NAMES_IN_CHAPTER = 25;
const LIMIT_MS = 50;
const SURNAMES = 150;

/** A third of them have one character after the surname, the others two. */
const nameAt = (at: number) => {
  // The three characters come from separate ranges, and 997 is a prime, so the second one repeats
  // only after 997 numbers. Together with 150 surnames no name comes twice below 149,550. Number 1
  // gives 0x7001, 0x5185, 0x6265; number 3 gives just 0x7003 and 0x50AA.
  const character = (from: number, factor: number) => String.fromCharCode(from + ((at * factor) % 997));
  return `${String.fromCharCode(0x7000 + (at % SURNAMES))}${character(0x5000, 389)}${at % 3 === 0 ? "" : character(0x6000, 613)}`;
};
const span = { chapterIndex: 0, charStart: 0, charEnd: 9, paraStart: 0, paraEnd: 1 };
/** The heroes are everywhere, the others turn up for a few chapters and go. */
const factsWith = (names: number, chapterIndex: number) => {
  // The place in the list moves evenly from the first name to the last. With 4,400 names chapter
  // 1500 starts at 2200, so it has the heroes 0 to 4 and the numbers 2205 to 2224.
  const met = Math.floor((chapterIndex * names) / CHAPTERS);
  // The remainder keeps numbers inside the list at the end of the book. In chapter 2999 of 4,400
  // names the start is 4398, so place 5 gives 4403, which becomes 3: a hero can be listed twice
  // there.
  const people = Array.from({ length: NAMES_IN_CHAPTER }, (_, at) => (at < 5 ? at : (met + at) % names));
  const entities = people.map((at) => ({ name: nameAt(at), type: "person" as const, span }));
  return factsOf({ entities });
};

const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({ novel, textThreads });
const { jobId, records } = desk;
const { materialRef, derivedHash } = desk.job();

// An empty list as the reply keeps the model's part small, so the time is that of searching the
// text.
desk.answer = () => "[]";
const start = performance.now();
const longestOfNames = await longestStep(() => runDeconP1a(jobId, desk.deps));
record({ name: "find what may be a name in 5 million characters", took: performance.now() - start });
record({ name: "… its longest step", took: longestOfNames, limitMs: LIMIT_MS });

desk.answer = () => '{"synopsis":"他进了城。"}';
record({
  name: "longest step while 3,000 chapters are read",
  took: await longestStep(() => runDeconP1b(jobId, desk.deps)),
  limitMs: LIMIT_MS,
});
// The same pass on the same job again: its chapters were read just before, so this times the check
// that they are done.
record({
  name: "longest step while they are passed over",
  took: await longestStep(() => runDeconP1b(jobId, desk.deps)),
  limitMs: LIMIT_MS,
});

// With more names each one stays for a shorter while: about 14 chapters with 4,400 names, about 3
// with 20,000.
for (const names of [4400, 20_000]) {
  const rows = Array.from({ length: CHAPTERS }, (_, chapterIndex) => ({
    materialRef,
    derivedHash,
    chapterIndex,
    facts: factsWith(names, chapterIndex),
  }));
  // Building the observations is timed together with the pairing, since the pairing takes its
  // input from them.
  const pair = async () => clusterDeconAliasCandidates((await buildDeconEntityObservations(rows)).observations);
  await measure(`pair ${names} names`, pair, {
    rounds: 3,
    // Walks over the same 75,000 entities without comparing them.
    baseline: () => rows.flatMap(({ facts }) => facts.entities).length,
  });
  record({ name: "… its longest step", took: await longestStep(pair), limitMs: LIMIT_MS });
}

const names = Array.from({ length: 4400 }, (_, at) => nameAt(at));
const find = () => findNamesInText(names, novel);
await measure("find 4,400 names in 5 million characters", find, {
  rounds: 3,
  // One plain search through the whole text, to set against a search for 4,400 names at once.
  baseline: () => novel.includes("无此人"),
});
record({ name: "… its longest step", took: await longestStep(find), limitMs: LIMIT_MS });

// The replies above held only a synopsis. The entity pass needs people, so the chapters now get 25
// names each.
records.transaction(() => {
  for (let chapterIndex = 0; chapterIndex < CHAPTERS; chapterIndex++) {
    desk.storeFacts(chapterIndex, factsWith(4400, chapterIndex));
  }
});
desk.answer = () => "[]";
const longestOfEntities = await longestStep(() => runDeconP1c(jobId, desk.newDeps()));
// They are stored in one step: nobody may find a part of them.
record({ name: "longest step of making 4,400 names into entities", took: longestOfEntities, limitMs: 100 });

desk.close();

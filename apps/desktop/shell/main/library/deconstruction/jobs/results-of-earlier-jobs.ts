/*
 * Turns stored results for a text into "done" states under the id of the job that inherits them.
 * Records are looked up by material reference and derived hash, so results of another text are not
 * found. Nothing is written here; the caller stores the states that it gets.
 */
import { DECON_PASS_UNIT_ALL, type DeconJob, type DeconPassState } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import type { DeconRecords } from "../records/deconstruction-records";
import { hashDeconDictionaryOutput, hashDeconEntitiesOutput, hashDeconFactsOutput } from "./output-hashes";
import { passState } from "./pass-reentry";

type Heir = Pick<DeconJob, "jobId" | "materialRef" | "derivedHash">;

/**
 * States "done" for what earlier jobs over the same text have left: names, chapter facts and entities. The job then pays
 * for none of it. `isFinished` leaves out units, whose results need not be read then.
 */
export async function findFirstPassResults(
  records: DeconRecords,
  { jobId, materialRef, derivedHash }: Heir,
  now: string,
  isFinished: (pass: string, unit: string) => boolean = () => false,
): Promise<DeconPassState[]> {
  const done = (pass: string, unit: string, outputRef: string, outputHash: string) =>
    passState(jobId, pass, unit, outputRef, outputHash, now);
  const states: DeconPassState[] = [];

  const dictionary = isFinished("p1a", DECON_PASS_UNIT_ALL)
    ? null
    : records.getDeconDictionary(materialRef, derivedHash);
  if (dictionary)
    states.push(done("p1a", DECON_PASS_UNIT_ALL, "dictionary:all", hashDeconDictionaryOutput(dictionary)));

  // Finished chapters go before their facts are read: with 0, 1 and 2 stored and 1 finished, only
  // `facts:0` and `facts:2` are read and hashed.
  const chapters = records
    .listDeconFactsChapters(materialRef, derivedHash)
    .filter((index) => !isFinished("p1b", String(index)));
  const factStates = await mapInTurns(chapters, (index) => {
    const row = records.getDeconChapterFacts(materialRef, derivedHash, index);
    return row && done("p1b", String(index), `facts:${index}`, hashDeconFactsOutput(row.facts));
  });
  // A listed chapter whose facts are not found gives no state, and so does not count as done.
  for (const state of factStates) if (state) states.push(state);

  const entities = isFinished("p1c", DECON_PASS_UNIT_ALL)
    ? []
    : await records.readDeconEntities(materialRef, derivedHash);
  // An empty list may mean that nothing was stored, so it gives no state. An empty dictionary does
  // give one, as it is a record of its own.
  if (entities.length > 0)
    states.push(done("p1c", DECON_PASS_UNIT_ALL, "entity:all", hashDeconEntitiesOutput(entities)));
  return states;
}

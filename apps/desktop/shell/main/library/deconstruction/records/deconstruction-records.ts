import type { StoryDatabase } from "../../../ground/database/connection";
import { createCanonEntries } from "./canon-entries";
import { createRecordDeletion } from "./delete-records";
import { createJobRows } from "./job-rows";
import { createPassStates } from "./pass-states";
import { createProducts } from "./products";
import { createReports } from "./reports";
import { createReviewGates } from "./review-gates";
import { createTextFacts } from "./text-facts";

export type DeconRecords = ReturnType<typeof createDeconRecords>;

/** All that is stored of the deconstruction of novels: jobs, how far they have come, and what they found. */
export function createDeconRecords({ database }: { database: Pick<StoryDatabase, "getDb" | "transaction"> }) {
  const passStates = createPassStates(database);
  const textFacts = createTextFacts(database, passStates);
  const canonEntries = createCanonEntries(database, passStates);
  return {
    ...createJobRows(database),
    ...passStates,
    ...textFacts,
    ...canonEntries,
    ...createProducts(database),
    ...createReports(database),
    ...createReviewGates(database),
    ...createRecordDeletion(database, { ...canonEntries, ...textFacts }),
    /** All that `work` writes is stored as a whole, or not at all: the result of a unit and its state "done". */
    transaction: <Result>(work: () => Result): Result => database.transaction(work),
  };
}

import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import { rebuildFullText } from "./full-text-index";

const INDEXES = [
  {
    name: "entry_fts",
    damaged: "tessary entry_fts integrity-check failed — rebuilding FTS index",
    beyondRepair: "tessary entry_fts rebuild also failed - FTS index left degraded (tessary_entry data is intact)",
  },
  {
    name: "tessary_craft_fts",
    damaged: "tessary tessary_craft_fts integrity-check failed - rebuilding FTS index",
    beyondRepair:
      "tessary tessary_craft_fts rebuild also failed - FTS index left degraded (tessary_craft_entry data is intact)",
  },
];

/** A damaged index only makes the search poorer, so nothing here stops the opening. */
export function repairFullText(db: Database, _hasVectors: boolean, log: Logger): void {
  const succeeds = (work: () => void, warning: string) => {
    try {
      work();
      return true;
    } catch (error) {
      log.warn({ err: errorMessage(error) }, warning);
      return false;
    }
  };
  for (const { name, damaged, beyondRepair } of INDEXES) {
    const check = () => db.exec(`INSERT INTO ${name}(${name}) VALUES ('integrity-check')`);
    if (!succeeds(check, damaged)) succeeds(() => rebuildFullText(db, name), beyondRepair);
  }
}

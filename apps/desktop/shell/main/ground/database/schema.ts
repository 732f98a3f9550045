import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import { createCraftEntryTables } from "./tables/craft-entries";
import { createCraftKnowledgeTables } from "./tables/craft-knowledge";
import { createDeconstructionTables } from "./tables/deconstruction";
import { createMaterialTables } from "./tables/materials";
import { createProjectTables } from "./tables/projects";
import { createRelationTables } from "./tables/relations";
import { createStoryEntryTables } from "./tables/story-entries";
import { createStoryLedgerTables } from "./tables/story-ledgers";
import { createUsageTables } from "./tables/usage";
import { createWorldTables } from "./tables/world-state";

/** Creates what is missing and adds missing columns; changes nothing on a database that is up to date. */
export type SchemaStep = (db: Database, hasVectors: boolean, log: Logger) => void;

/** Runs at every opening, from top to bottom. There is no version number: the database itself shows what it lacks. */
const schemaSteps: readonly SchemaStep[] = [
  createProjectTables,
  createStoryEntryTables,
  createRelationTables,
  createCraftEntryTables,
  createWorldTables,
  createStoryLedgerTables,
  createMaterialTables,
  createCraftKnowledgeTables,
  createDeconstructionTables,
  createUsageTables,
];

export function initSchema(db: Database, hasVectors: boolean, log: Logger): void {
  for (const step of schemaSteps) step(db, hasVectors, log);
}

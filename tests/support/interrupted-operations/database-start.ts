/*
 * Opens the database of the given data folder once, in its own process.
 */
import { createDatabase } from "../../../apps/desktop/shell/main/ground/database/connection";
import { createRecordedLog } from "../recorded-log";

const [dataHome = ""] = process.argv.slice(2);
createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log, mayMend: true }).getDb();

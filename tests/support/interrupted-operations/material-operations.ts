/*
 * Sends one material operation through its channel, as a page would, and exits once indexing is
 * finished. The statements of the database are wrapped so that they report to `beforeChange`,
 * which the surroundings of the process must provide.
 */
import { join } from "node:path";
import { createTextThreads } from "../../../apps/desktop/shell/main/ground/text-thread/text-threads";
import { registerMaterialIpc } from "../../../apps/desktop/shell/main/library/materials/material-channels";
import { createAnsweredChannels } from "../answered-channels";
import { openMaterialLibrary } from "../material-library";

// A process of its own, which a test ends in the middle of one of these.

declare const beforeChange: () => void;

const [home = "", textThreadProgram = "", operation, file = "", materialId] = process.argv.slice(2);
const library = openMaterialLibrary(createTextThreads(textThreadProgram), home);
library.provider.model = "embedder";
const { channels, ask } = createAnsweredChannels();
const unreachable = () => Promise.reject(new Error("No network here"));
registerMaterialIpc(channels, {
  ...library,
  allowedPaths: { assertSafePath: () => undefined },
  research: { searchOnlineSourcesCore: unreachable, fetchOnlinePageAsMarkdown: unreachable },
});

// What is written within a transaction comes to the disk with its last statement.
const statements = Object.getPrototypeOf(library.database.getDb().prepare("SELECT 1"));
/**
 * The method sits on the prototype that statements share, so replacing it there also reaches those
 * prepared earlier.
 */
const { run } = statements;
statements.run = function (...values: unknown[]) {
  // At COMMIT the transaction is still open, so its source text has to be compared.
  if (!this.database.inTransaction || this.source === "COMMIT") beforeChange();
  return run.apply(this, values);
};

const input = operation === "import" ? { scope: "global", absolutePaths: [join(home, file)] } : { materialId };
const reply = await ask(`materials:${operation}`, input);
// Without this throw, a refused operation would look like a completed one.
if (!(reply as { ok: boolean }).ok) throw new Error(JSON.stringify(reply));
await library.indexed();
process.exit();

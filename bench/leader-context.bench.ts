/*
 * Measures what the leader's context costs at the start of each turn, once with an untouched
 * project file and once after it was written again. All turns use one session, so whatever it
 * keeps from earlier turns counts.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { dump } from "js-yaml";
import { readYaml } from "../packages/desktop-agent/src/files/read-yaml";
import { appendSessionStateNote } from "../packages/desktop-agent/src/leader-context/session-state-note";
import { syncDialogueSettingPrefix } from "../packages/desktop-agent/src/leader-context/setting-prefix";
import { createSession, releaseProjectSessions } from "../packages/desktop-agent/src/sessions/session-store";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

const projectPath = mkdtempSync(join(tmpdir(), "leader-context-"));
/**
 * Turned into YAML once, so that `store` costs no more than writing a file.
 */
const text = dump(sampleDocument({ chapters: 3_000, charactersPerChapter: 4_000 }), { lineWidth: -1, noRefs: true });
const store = () => writeFileSync(join(projectPath, "project.yaml"), text);
store();

const session = createSession({ agentName: "writer", projectPath });
async function startOfTurn(): Promise<void> {
  await syncDialogueSettingPrefix(session);
  await appendSessionStateNote(session);
}
// The first turn has nothing to build on and stays unmeasured; without it the first round below
// would not be an unchanged one.
await startOfTurn();

await measure("start of a leader's turn, 3,000 chapters, nothing changed", startOfTurn, { limitMs: 10 });
// One parse of the document is what this cannot do without.
await measure(
  "start of a leader's turn after a change",
  () => {
    // Writes the same text again: the file is touched, though its content is equal.
    store();
    return startOfTurn();
  },
  { baseline: () => readYaml(text), rounds: 3 },
);
releaseProjectSessions(projectPath);
rmSync(projectPath, { recursive: true });

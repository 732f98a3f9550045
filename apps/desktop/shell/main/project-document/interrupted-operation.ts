import { createRecordedLog } from "../logging/recorded-log";
import { createProjectDocuments } from "./project-documents";
import { createQuarantine } from "./quarantine";

// A process of its own, which a test ends in the middle of one of these.

const [operation, home = "", projectDir = ""] = process.argv.slice(2);
const { acceptChapterCandidate, loadProject } = createProjectDocuments({
  quarantine: createQuarantine(home),
  toolEvents: { notifyProjectQuarantined: () => undefined },
  log: createRecordedLog().log,
});
if (operation === "accept") acceptChapterCandidate(projectDir, "c1", "run", { content: "新的正文", title: "新题" });
else loadProject(projectDir);

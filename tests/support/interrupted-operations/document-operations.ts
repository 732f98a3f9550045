import { createProjectDocuments } from "../../../apps/desktop/shell/main/workspace/project-document/project-documents";
import { createQuarantine } from "../../../apps/desktop/shell/main/workspace/project-document/quarantine";
import { writeTogether } from "../../../apps/desktop/shell/main/workspace/project-document/write-together";
import { createRecordedLog } from "../recorded-log";

// A process of its own, which a test ends in the middle of one of these.

const [operation, home = "", projectDir = ""] = process.argv.slice(2);
const { acceptChapterCandidate, loadProject } = createProjectDocuments({
  quarantine: createQuarantine(home),
  toolEvents: { notifyProjectQuarantined: () => undefined },
  log: createRecordedLog().log,
});
if (operation === "accept") acceptChapterCandidate(projectDir, "c1", "run", { content: "新的正文", title: "新题" });
else if (operation === "take back") takeBack();
else loadProject(projectDir);

/** The last file finds another one where its folder should be, so that the two before it have to go back. */
function takeBack(): void {
  const paths = ["chapters/001.md", "chapters/002.md", "chapters/001.md/003.md"];
  try {
    writeTogether(
      projectDir,
      paths.map((path) => ({ path, text: "新的正文" })),
    );
  } catch {
    return;
  }
  throw new Error("The write was not refused");
}

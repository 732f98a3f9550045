import { createFileMoves } from "../../../apps/desktop/shell/main/workspace/local-history/move-into-place";
import { writeTogether } from "../../../apps/desktop/shell/main/workspace/project-document/write-together";
import {
  keepWaitingChapter,
  writeWaitingChapter,
} from "../../../packages/desktop-agent/src/chapter-candidates/waiting-chapters";
import { openProjectDocuments } from "../project-documents";
import { createRecordedLog } from "../recorded-log";

// A process of its own, which a test ends in the middle of one of these.

const [operation, home = "", projectDir = ""] = process.argv.slice(2);
const { landChapter, loadProject } = openProjectDocuments(home);
const candidate = { content: "新的正文", title: "新题" };
if (operation === "accept") landChapter(projectDir, { chapterId: "c1", runId: "run", candidate });
else if (operation === "land") landWaitingText();
else if (operation === "take back") takeBack();
else loadProject(projectDir);

/** A draft waits, the author corrects it, and it becomes the chapter that its episode does not have yet. */
function landWaitingText(): void {
  const told = { chapterId: "e2", episodeId: "e2" };
  const waiting = { sessionId: "s", createdAt: new Date().toISOString() };
  keepWaitingChapter(projectDir, { ...waiting, data: { ...told, candidate: { content: "草稿" } } });
  const corrected = { title: "靠岸", content: "作者改过的草稿" };
  writeWaitingChapter(projectDir, { ...waiting, isCorrected: true, data: { ...told, candidate: corrected } });
  landChapter(projectDir, { ...told, runId: "run", candidate: corrected });
}

/** The last file finds another one where its folder should be, so that the two before it have to go back. */
function takeBack(): void {
  const paths = ["chapters/001.md", "chapters/002.md", "chapters/001.md/003.md"];
  try {
    writeTogether(
      createFileMoves(home, createRecordedLog().log),
      projectDir,
      paths.map((path) => ({ path, text: "新的正文" })),
    );
  } catch {
    return;
  }
  throw new Error("The write was not refused");
}

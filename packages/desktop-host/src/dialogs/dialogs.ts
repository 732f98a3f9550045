/*
 * Shows dialogs by running the system's dialog programs, and hands the picking of files to the
 * page that is open. Path dialogs leave the process free to go on, while the error box blocks it
 * until the box is closed.
 */
import { execFile, spawnSync } from "node:child_process";
import { resolve } from "node:path";
import type { BrowserSession } from "../browser/browser-connection";
import type { Dialogs } from "../platform";
import { type DialogProgram, type DialogRequest, dialogPrograms } from "./dialog-programs";
import { pickFilesInPage } from "./pick-files-in-page";

/** Files are picked in the browser's own chooser, everything else in a dialog program of the system. */
export function createDialogs(currentPage: () => BrowserSession | undefined): Dialogs {
  return {
    pickFolder: ({ title, startIn }) => pickPath({ asks: "folder", title, startIn }),
    pickSaveTarget: ({ title, suggested }) => pickPath({ asks: "save-target", title, suggested }),
    async pickFiles(options) {
      const page = currentPage();
      if (!page) throw new Error("Files can only be picked while the window is open.");
      return pickFilesInPage(page, options);
    },
    errorBox(title, text) {
      if (!showError({ asks: "attention", title, text })) process.stderr.write(`${title}\n${text}\n`);
    },
  };
}

async function pickPath(request: DialogRequest): Promise<string | undefined> {
  for (const program of dialogPrograms()) {
    try {
      // Only one line break is cut off, since a trim would also take spaces that belong to the
      // name.
      const path = (await answerOf(program, request)).replace(/\r?\n$/, "");
      // Besides making the path absolute, resolve drops a closing slash: /books/ becomes /books.
      return path === "" ? undefined : resolve(path);
    } catch (error) {
      // The code is a string when the program could not be started, and a number when it ended
      // with a failure.
      const { code } = error as { code?: unknown };
      // Only a missing program leads on to the next; one that ran and failed ends the search.
      if (code === "ENOENT") continue;
      if (code === program.cancelCode) return undefined;
      throw new Error(`${program.command} 无法显示对话框。`, { cause: error });
    }
  }
  throw new Error("没有找到可以显示对话框的程序，请安装 zenity 或 kdialog。");
}

/** A dialog does not outlive the application that waits for it. */
function answerOf(program: DialogProgram, request: DialogRequest): Promise<string> {
  return new Promise((resolve, reject) => {
    const end = () => dialog.kill();
    const dialog = execFile(
      program.command,
      program.argumentsFor(request),
      { env: environmentOf(program, request) },
      (error, stdout) => {
        // Otherwise each finished dialog would leave a listener behind.
        process.off("exit", end);
        if (error) reject(error);
        else resolve(stdout);
      },
    );
    process.once("exit", end);
  });
}

function showError(request: DialogRequest): boolean {
  return dialogPrograms().some((program) => {
    const { status } = spawnSync(program.command, program.argumentsFor(request), {
      env: environmentOf(program, request),
      stdio: "ignore",
    });
    // Closing the box by cancelling also counts as having been read. A status of null means that
    // the program did not start or was killed, so the next one is tried.
    return status === 0 || (status !== null && status === program.cancelCode);
  });
}

/**
 * The program's own variables come last and win over inherited ones of the same name.
 */
const environmentOf = (program: DialogProgram, request: DialogRequest) => ({
  ...process.env,
  ...program.environmentFor?.(request),
});

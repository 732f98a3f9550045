/*
 * Turns a dialog request into the command line and environment of a program that can show it:
 * PowerShell on Windows, osascript on macOS, zenity or kdialog elsewhere. Nothing is started here.
 * The caller runs the programs, reads the picked path from their output, and knows a cancelled
 * dialog either by cancelCode or by empty output.
 */
import { basename, dirname, isAbsolute } from "node:path";
import { textEncoding } from "../text-encoding";

/**
 * A new kind of request needs a case in every switch below and an entry in FORMS_DIALOGS.
 */
export type DialogRequest =
  | { asks: "folder"; title: string; startIn?: string }
  | { asks: "save-target"; title: string; suggested?: string }
  | { asks: "attention"; title: string; text: string };

/** A program of the system that shows a dialog and prints the path that was picked. */
export interface DialogProgram {
  command: string;
  argumentsFor(request: DialogRequest): string[];
  environmentFor?(request: DialogRequest): NodeJS.ProcessEnv;
  /** How the program ends when the author cancels; without it, it prints nothing then. */
  cancelCode?: number;
}

/** In the order in which they are tried. Texts travel as arguments or in the environment, never inside a script. */
export function dialogPrograms(platform = process.platform): DialogProgram[] {
  if (platform === "win32") return [powershell];
  if (platform === "darwin") return [osascript];
  return [zenity, kdialog];
}

const ZENITY_CANCELLED = 64;

const zenity: DialogProgram = {
  command: "zenity",
  argumentsFor(request) {
    const title = `--title=${request.title}`;
    switch (request.asks) {
      case "folder":
        // The slash after startIn makes zenity open inside that folder: /home/a goes out as
        // --filename=/home/a/. Without it, a would be an entry to select in /home.
        return [
          "--file-selection",
          "--directory",
          title,
          ...(request.startIn ? [`--filename=${request.startIn}/`] : []),
        ];
      case "save-target":
        return ["--file-selection", "--save", "--confirm-overwrite", title, `--filename=${request.suggested ?? ""}`];
      case "attention":
        // Without --no-markup, zenity reads the text as markup, and an error message with tags or
        // a bare & would not be shown as it was written.
        return ["--error", "--no-markup", title, `--text=${request.text}`];
    }
  },
  // By itself it ends with 1 both when cancelled and when it cannot reach the screen.
  environmentFor: () => ({
    ...textEncoding(),
    ZENITY_CANCEL: String(ZENITY_CANCELLED),
    ZENITY_ESC: String(ZENITY_CANCELLED),
  }),
  cancelCode: ZENITY_CANCELLED,
};

const kdialog: DialogProgram = {
  command: "kdialog",
  argumentsFor(request) {
    const title = ["--title", request.title];
    switch (request.asks) {
      case "folder":
        return [...title, "--getexistingdirectory", request.startIn ?? "."];
      case "save-target":
        return [...title, "--getsavefilename", request.suggested ?? "."];
      case "attention":
        // kdialog turns escapes in the text into the characters they stand for, so a backslash
        // followed by n would become a line break. Doubled, each backslash is shown as itself.
        return [...title, "--error", request.text.replaceAll("\\", "\\\\")];
    }
  },
  environmentFor: () => textEncoding(),
  cancelCode: 1,
};

/**
 * Needs no cancelCode, because the script catches the cancelling itself and ends normally with
 * empty output.
 */
const osascript: DialogProgram = {
  command: "osascript",
  argumentsFor(request) {
    switch (request.asks) {
      case "folder":
        return appleScript(
          request.startIn
            ? "POSIX path of (choose folder with prompt (item 1 of given) default location (POSIX file (item 2 of given)))"
            : "POSIX path of (choose folder with prompt (item 1 of given))",
          [request.title, request.startIn ?? ""],
        );
      case "save-target": {
        const { suggested = "" } = request;
        // Only an absolute suggestion names a folder: /books/a.docx is split into the name a.docx
        // and the location /books. For a bare a.docx, dirname gives a dot, so the expression
        // leaves the location out and item 3 is not read.
        const name = "choose file name with prompt (item 1 of given) default name (item 2 of given)";
        return appleScript(
          isAbsolute(suggested)
            ? `POSIX path of (${name} default location (POSIX file (item 3 of given)))`
            : `POSIX path of (${name})`,
          [request.title, basename(suggested), dirname(suggested)],
        );
      }
      case "attention":
        return appleScript("display alert (item 1 of given) message (item 2 of given) as critical", [
          request.title,
          request.text,
        ]);
    }
  },
};

/**
 * Each line of the script becomes an -e argument of its own, and whatever follows them reaches the
 * run handler as the list given. Only error -128 is caught; another error still ends osascript
 * with a failure, so it is not mistaken for a cancelled dialog.
 */
function appleScript(expression: string, given: string[]): string[] {
  const lines = [
    "on run given",
    "try",
    `return ${expression}`,
    "on error number -128", // the author cancelled
    'return ""',
    "end try",
    "end run",
  ];
  return [...lines.flatMap((line) => ["-e", line]), ...given];
}

const powershell: DialogProgram = {
  command: "powershell.exe",
  // Windows Forms dialogs need a single-threaded apartment, hence -STA. The lines are joined with
  // semicolons into one command, so each has to be a complete statement, and a # comment in one
  // would swallow all that follow.
  argumentsFor: ({ asks }) => ["-NoProfile", "-STA", "-Command", [...FORMS, ...FORMS_DIALOGS[asks]].join("; ")],
  environmentFor(request) {
    switch (request.asks) {
      case "folder":
        return { DIALOG_TITLE: request.title, DIALOG_START: request.startIn ?? "" };
      case "save-target": {
        const { suggested = "" } = request;
        // A suggestion without a folder leaves DIALOG_START empty rather than passing on the dot
        // that dirname gives for it.
        return {
          DIALOG_TITLE: request.title,
          DIALOG_START: isAbsolute(suggested) ? dirname(suggested) : "",
          DIALOG_NAME: basename(suggested),
        };
      }
      case "attention":
        return { DIALOG_TITLE: request.title, DIALOG_TEXT: request.text };
    }
  },
};

/**
 * Runs ahead of each dialog. Stop ends the script at the first error, where going on could print
 * nothing and look like a cancelled dialog. The output is UTF-8, so that paths in any script
 * arrive intact, and $false leaves out the byte order mark that would otherwise precede the path.
 */
const FORMS = [
  "$ErrorActionPreference = 'Stop'",
  "[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false",
  "Add-Type -AssemblyName System.Windows.Forms",
  // Without an owner in front, the dialog can open behind the application's window.
  "$front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }",
];

/**
 * The two pickers write a path only after OK, so cancelling leaves the output empty.
 */
const FORMS_DIALOGS: Record<DialogRequest["asks"], string[]> = {
  folder: [
    "$dialog = New-Object System.Windows.Forms.FolderBrowserDialog",
    "$dialog.Description = $env:DIALOG_TITLE",
    "$dialog.SelectedPath = $env:DIALOG_START",
    "if ($dialog.ShowDialog($front) -eq 'OK') { [Console]::Write($dialog.SelectedPath) }",
  ],
  "save-target": [
    "$dialog = New-Object System.Windows.Forms.SaveFileDialog",
    "$dialog.Title = $env:DIALOG_TITLE",
    "$dialog.InitialDirectory = $env:DIALOG_START",
    "$dialog.FileName = $env:DIALOG_NAME",
    "if ($dialog.ShowDialog($front) -eq 'OK') { [Console]::Write($dialog.FileName) }",
  ],
  attention: [
    "[void][System.Windows.Forms.MessageBox]::Show($front, $env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OK', 'Error')",
  ],
};

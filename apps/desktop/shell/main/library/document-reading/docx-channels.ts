/*
 * Answers requests to turn Word files into Markdown files or into HTML for a preview. The handlers
 * check the paths that pages send and leave the conversion to a job on a text thread. Both
 * Markdown channels share one helper, which converts, finds a free name, writes and then announces
 * the file; the preview writes nothing. A failed conversion rejects a Markdown request, but gives
 * the preview null.
 */
import { existsSync } from "node:fs";
import { basename, dirname, extname, parse, resolve } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import type { Dialogs } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { uniquePath } from "../../ground/path-safety/free-name";
import { pathInProject } from "../../ground/path-safety/project-paths";
import { TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { docxToHtmlJob, docxToMarkdownJob } from "./docx-jobs";

export interface DocxChannelsNeeds {
  dialogs: Pick<Dialogs, "pickFiles">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  textThreads: TextThreads;
  log: Logger;
}

/**
 * A conversion that ends within half a second sends no notice that it is running.
 */
const UNNOTICED_WAIT_MS = 500;

/** Word files become Markdown files of the project, or a preview. */
export function registerDocxIpc(
  channels: DesktopChannels,
  { dialogs, allowedPaths, toolEvents, textThreads, log }: DocxChannelsNeeds,
): void {
  /** Writes the text of a Word file into a folder, and tells the pages. */
  const convertInto = async (folder: string, docx: string, projectDir: string) => {
    // Converting comes first, so a failure leaves no file behind. From here to the write nothing
    // is awaited, so no other request in this process can take the free name in between.
    const markdown = await textThreads.run(docxToMarkdownJob, docx).catch(explainLimit);
    const target = uniquePath(folder, `${parse(docx).name}.md`);
    assertWithinProject(folder, target);
    // The Word file alone may be allowed, and not the folder that it lies in.
    allowedPaths.assertSafePath(target);
    atomicWriteFileSync(target, markdown);
    const path = pathInProject(projectDir, target);
    toolEvents.notifyUI({ type: "file:changed", projectPath: projectDir, path });
    return { target, path };
  };

  channels.answer("project:import-docx", async (projectDir) => {
    allowedPaths.assertSafePath(projectDir);
    const [docx] = await dialogs.pickFiles({ extensions: ["docx"] });
    if (docx === undefined) return null;
    const event = { type: "docx:converting", projectPath: projectDir, name: basename(docx) } as const;
    const waiting = setTimeout(() => toolEvents.notifyUI(event), UNNOTICED_WAIT_MS);
    // The timer is cleared after a failure too; otherwise the notice could appear when the request
    // is already over.
    return (await convertInto(projectDir, docx, projectDir).finally(() => clearTimeout(waiting))).path;
  });

  channels.answer("project:docx-to-markdown", async (docx, projectDir) => {
    allowedPaths.assertSafePath(docx);
    allowedPaths.assertSafePath(projectDir);
    if (!isDocx(docx)) return null;
    // `resolve` makes a relative path absolute before its folder is taken. The answer is the full
    // path, unlike that of the import.
    return (await convertInto(dirname(resolve(docx)), docx, projectDir)).target;
  });

  channels.answer("project:docx-to-html", async (docx) => {
    allowedPaths.assertSafePath(docx);
    if (!isDocx(docx)) return null;
    try {
      // Without `await` here, a rejection would pass by the `catch` below.
      return await textThreads.run(docxToHtmlJob, docx);
    } catch (err) {
      log.warn({ docx, err }, "Word file could not be converted");
      return null;
    }
  });
}

const isDocx = (path: string): boolean => extname(path).toLowerCase() === ".docx" && existsSync(path);

/**
 * Returns `never`, so the caught promise keeps the type string. Errors other than the limit pass
 * through unchanged.
 */
function explainLimit(error: unknown): never {
  throw error instanceof TextLimitError ? new Error("这个 Word 文件太大，无法转换。", { cause: error }) : error;
}

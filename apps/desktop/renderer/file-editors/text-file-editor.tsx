import { lazy, Suspense, useMemo } from "react";
import { getFileExtension } from "../project-files/file-kinds";
import { PageSkeleton } from "../shell/page-skeleton";
import type { FileTab } from "../store/file-tabs/file-tab";
import { MarkdownEditor } from "./markdown-editor";
import { needsSourceMode, type SourceModeReason } from "./needs-source-mode";
import { ReadOnlyPreview } from "./read-only-preview";
import { SourceModeBanner } from "./source-mode-banner";
import { tabTextOf } from "./tab-text";

const CodeEditor = lazy(async () => ({ default: (await import("./code-editor/code-editor")).CodeEditor }));

const WRITTEN_IN = new Set(["md", "txt", "text", ""]);

/** The editor for a text file, or its text alone where the file is not for editing by hand. */
export function TextFileEditor({ file }: { file: FileTab }) {
  const extension = getFileExtension(file.name);
  // The project's own document is changed on the pages, which keep it whole.
  if (file.name.toLowerCase() === "project.yaml") return <ReadOnlyPreview file={file} />;
  if (extension === "yaml" || extension === "yml") {
    return (
      <Suspense fallback={<PageSkeleton />}>
        <CodeEditor key={file.id} file={file} />
      </Suspense>
    );
  }
  if (!WRITTEN_IN.has(extension)) return <ReadOnlyPreview file={file} />;
  return (
    <Suspense fallback={<PageSkeleton />}>
      <WrittenFileEditor key={file.id} file={file} />
    </Suspense>
  );
}

/** By tab: once a file was opened in source mode it stays so until it is closed, whatever the author makes of it. */
const sourceModes = new Map<string, SourceModeReason>();

function sourceModeOf(tabId: string, text: string): SourceModeReason | undefined {
  const reason = sourceModes.get(tabId) ?? needsSourceMode(text);
  if (reason) sourceModes.set(tabId, reason);
  return reason;
}

function WrittenFileEditor({ file }: { file: FileTab }) {
  const { given } = tabTextOf(file);
  const reason = useMemo(() => sourceModeOf(file.id, given.text), [file.id, given]);
  if (!reason && !file.asSource) return <MarkdownEditor file={file} />;
  return (
    <>
      <SourceModeBanner reason={reason} />
      <CodeEditor file={file} isStory={reason !== "lossy"} />
    </>
  );
}

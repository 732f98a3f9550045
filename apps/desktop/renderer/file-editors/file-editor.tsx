/*
 * Looks up an open tab by path, either the active one or the one given for the second pane, and
 * picks the view for its kind. Without a matching tab nothing is drawn.
 */
import { isDocxFileName, isImageFileName } from "../project-files/file-kinds";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import { FileConflictBanner } from "./conflict-banner";
import { DocxPreview } from "./docx-preview";
import styles from "./file-editor.module.css";
import { ImagePreview } from "./image-preview";
import { TextFileEditor } from "./text-file-editor";

/** The file of the active tab. */
export function FileEditor() {
  const file = useAppStore((state) => state.openFiles.find((tab) => tab.path === state.activeFilePath));
  return file ? <FileView file={file} /> : null;
}

/** The file of the second pane. */
export function SplitFileEditor({ filePath }: { filePath: string }) {
  const file = useAppStore((state) => state.openFiles.find((tab) => tab.path === filePath));
  return file ? <FileView file={file} /> : null;
}

function FileView({ file }: { file: FileTab }) {
  return (
    <div className={styles.file} data-file={file.path}>
      {viewOf(file)}
    </div>
  );
}

/**
 * Image comes first, then Word, and everything else is edited as text. Either the kind or the file
 * name is enough. The key makes React mount afresh for another file, so that state such as a
 * running conversion isn't carried over.
 */
function viewOf(file: FileTab) {
  if (file.kind === "image" || isImageFileName(file.name)) return <ImagePreview file={file} />;
  if (file.kind === "docx" || isDocxFileName(file.name)) return <DocxPreview key={file.id} file={file} />;
  return (
    <>
      <FileConflictBanner key={file.id} file={file} />
      <TextFileEditor file={file} />
    </>
  );
}

/*
 * Wraps the chat in a drop target for files. The zone marks itself while files are dragged over
 * it, and a drop sorts them into pictures, documents and the rest. The first two go to their
 * uploads in the store, and the rest are named in a warning.
 */
import { type DragEvent, type ReactNode, useState } from "react";
import { translate } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import styles from "./chat-drop-zone.module.css";
import { sortDroppedFiles } from "./sort-dropped-files";

const MAX_NAMES = 5;

/** The chat, which takes documents and pictures for the next message. Any other drag passes through. */
export function ChatDropZone({ children }: { children: ReactNode }) {
  const [isDragging, setDragging] = useState(false);

  const accept = (event: DragEvent) => {
    if (!carriesFiles(event)) return false;
    // Without this on dragover the browser would refuse the drop, and on drop it could open the
    // file itself.
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the attach menu does the same for the keyboard
    <div
      className={styles.zone}
      data-dragging={isDragging || undefined}
      onDragOver={(event) => accept(event) && setDragging(true)}
      onDragLeave={(event) => {
        // Between two things inside, the drag is still here.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDragging(false);
      }}
      onDrop={(event) => {
        if (!accept(event)) return;
        // No dragleave follows a drop, so the mark has to be cleared here.
        setDragging(false);
        takeFiles(event.dataTransfer.files);
      }}
    >
      {children}
    </div>
  );
}

/**
 * Looks at the kinds of the items, because the browser does not reveal the files themselves until
 * the drop.
 */
const carriesFiles = ({ dataTransfer }: DragEvent): boolean =>
  [...dataTransfer.items].some(({ kind }) => kind === "file");

function takeFiles(files: FileList): void {
  const { uploadChatImages, uploadInboxFiles, resolvedLocale } = useAppStore.getState();
  const { documents, images, rejected } = sortDroppedFiles(files);
  // Rejected files do not hold up the others: a picture dropped together with an unknown file is
  // still uploaded.
  if (rejected.length > 0) {
    const names = rejected.slice(0, MAX_NAMES).map(({ name }) => name);
    const listed = names.join(translate(resolvedLocale, "common.listSeparator"));
    const message = translate(resolvedLocale, "agent.dropzoneRejected", { names: listed });
    useToastStore.getState().showToast(message, "warning", 5000);
  }
  if (images.length > 0) void uploadChatImages(images);
  if (documents.length > 0) void uploadInboxFiles(documents);
}

/*
 * Draws the things pinned to a message: pictures as thumbnails, selected passages as quotations,
 * the rest as labelled chips. A picture's address is its own data URL or, failing that, the
 * content of a project file read through the desktop bridge. That address has three states which
 * `ImageReferenceThumb` tells apart: a string is drawn, undefined means loading and null means
 * failure.
 */
import type { AttachedThing } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Chip } from "../../kit/chip";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { chatImageAbsolutePath } from "../../store/attachments/chat-images";
import { useAppStore } from "../../store/use-app-store";
import type { MessageReference } from "../records";
import styles from "./message.module.css";
import { quotationPreview } from "./quotation";

const SELECTION_PREVIEW = 24;

type ImageReference = Extract<MessageReference, { type: "image" }>;
type ShownReference = ImageReference | AttachedThing;

/** What the author pinned to a message. */
export function References({ references, t }: { references: readonly ShownReference[]; t: Lookup }) {
  return (
    <div className={styles.references}>
      {references.map((reference, at) => {
        // Two references may share a label; the position keeps their keys apart, as in `map-0` and
        // `map-1`.
        const key = `${reference.label}-${at}`;
        if ("path" in reference) return <ImageReferenceThumb key={key} image={reference} t={t} />;
        if (reference.type === "selection") return <SelectionReferenceChip key={key} reference={reference} />;
        return (
          <Chip key={key} icon={attachmentIcon(reference.type)}>
            {reference.label}
          </Chip>
        );
      })}
    </div>
  );
}

const attachmentIcon = (type: MessageReference["type"]) => (type === "chapter" ? "description" : "insert_drive_file");

function SelectionReferenceChip({ reference }: { reference: AttachedThing }) {
  // The chip shows a shortened line, the tooltip the whole passage.
  const text = reference.text ?? reference.label;
  return (
    <Chip title={text}>
      <span className={styles.quotation}>“{quotationPreview(text, SELECTION_PREVIEW)}”</span>
    </Chip>
  );
}

/** A picture that was just sent brings its preview; others are read from the project. */
function ImageReferenceThumb({ image, t }: { image: ImageReference; t: Lookup }) {
  const { label, path } = image;
  // Whoever sent the project may have named an address of theirs.
  const dataUrl = image.dataUrl?.startsWith("data:image/") ? image.dataUrl : undefined;
  const projectPath = useAppStore((state) => state.currentProject?.path);
  // A hook can't be called conditionally, so a picture with its own preview switches the reading
  // off by passing no project path.
  const read = useProjectImage(dataUrl ? undefined : projectPath, path);
  const address = dataUrl ?? read;
  return (
    <span className={styles.thumb} role="img" aria-label={label} title={label}>
      {address ? (
        <img src={address} alt={label} />
      ) : (
        <>
          <Icon name={address === null ? "broken_image" : "progress_activity"} small turning={address !== null} />
          {t(address === null ? "agent.imageThumbLoadFailed" : "agent.imageThumbLoading")}
        </>
      )}
    </span>
  );
}

/** Null when it cannot be read. */
function useProjectImage(projectPath: string | undefined, path: string): string | null | undefined {
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    // Drops the former picture first, so that a changed path shows the loading state and not the
    // old image.
    setAddress(undefined);
    if (!projectPath) return;
    // A read that ends after the path has changed or the thumbnail is gone must not overwrite the
    // newer state.
    let isWanted = true;
    const show = (address: string | null) => {
      if (isWanted) setAddress(address);
    };
    // An answer without base64 data, an empty string included, counts as unreadable just like a
    // rejected read.
    useAppStore.desktop.readFileBinary(chatImageAbsolutePath(projectPath, path)).then(
      (file) => show(file?.base64 ? `data:${file.mimeType};base64,${file.base64}` : null),
      () => show(null),
    );
    return () => {
      isWanted = false;
    };
  }, [projectPath, path]);
  return address;
}

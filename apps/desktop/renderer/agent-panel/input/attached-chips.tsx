/*
 * Shows the pending attachments as removable chips, preceded by chips for uploads that are not
 * ready. The two collections of the store meet by id: an upload that is ready loses its own chip,
 * but its entry can still lend a thumbnail or a note to the attachment with the same id. Removing
 * goes to a different store action for each kind. Both kinds share one frame, which adds the
 * tooltip and the remove button.
 */
import type { MessageAttachment } from "@tessary/shared-contracts";
import type { ReactNode } from "react";
import { Chip } from "../../kit/chip";
import { Icon } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import type { UploadEntry } from "../../store/attachments/pending-attachments";
import { useAppStore } from "../../store/use-app-store";
import { quotationPreview } from "../message/quotation";
import styles from "./attached-chips.module.css";
import { uploadText } from "./upload-text";

/**
 * Limits the quotation on the chip; the tooltip carries the text in full.
 */
const PREVIEW_UNITS = 40;

/** What goes with the next message, behind what is still on its way. */
export function AttachedChips() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const attachments = useAppStore((state) => state.pendingAttachments);
  const uploads = useAppStore((state) => state.attachmentUploadStates);
  // A failed upload is not ready either, so its chip stays to show the error and can be removed by
  // hand.
  const underWay = Object.entries(uploads).filter(([, { state }]) => state !== "ready");
  if (attachments.length === 0 && underWay.length === 0) return null;

  const { removeAttachment, removeAttachmentUpload } = useAppStore.getState();
  return (
    <ul className={styles.chips}>
      {underWay.map(([id, upload]) => (
        <li key={id}>
          <UploadChip upload={upload} t={t} onRemove={() => removeAttachmentUpload(id)} />
        </li>
      ))}
      {attachments.map((attachment) => (
        <li key={`${attachment.type}:${attachment.id}`}>
          <AttachmentChip
            attachment={attachment}
            upload={uploads[attachment.id]}
            t={t}
            onRemove={() => removeAttachment(attachment.id)}
          />
        </li>
      ))}
    </ul>
  );
}

function UploadChip({ upload, t, onRemove }: { upload: UploadEntry; t: Lookup; onRemove: () => void }) {
  const { state, label, variant, thumbDataUrl } = upload;
  const isFailed = state === "error";
  const text = uploadText(upload, t);
  // A thumbnail comes first, even for a failed upload, which the frame still marks as failed.
  // Without one, a failure shows the error icon. Otherwise the icon turns: `upload` for something
  // other than an image in state `uploading`, `progress_activity` for images and for the other
  // states.
  const lead = thumbDataUrl ? (
    <img src={thumbDataUrl} alt={label} />
  ) : isFailed ? (
    <Icon name="error" small />
  ) : (
    <Icon name={variant !== "image" && state === "uploading" ? "upload" : "progress_activity"} small turning />
  );
  // The state text stands on the chip while the upload goes on; after a failure it is left to the
  // tooltip.
  return (
    <RemovableChip tooltip={text} label={label} onRemove={onRemove} failed={isFailed}>
      {lead}
      <span className={styles.label}>{label}</span>
      {!isFailed && <span className={styles.state}>{text}</span>}
    </RemovableChip>
  );
}

interface AttachmentChipProps {
  attachment: MessageAttachment;
  /** What its upload left: a thumbnail, a remark. */
  upload: UploadEntry | undefined;
  t: Lookup;
  onRemove: () => void;
}

/**
 * Selections and images return early; what reaches the end is drawn with a plain icon, which sets
 * chapters apart from the rest.
 */
function AttachmentChip({ attachment, upload, t, onRemove }: AttachmentChipProps) {
  const { type, label } = attachment;
  if (type === "selection") {
    // An empty text falls back to the label too, so that the quotation marks do not stand around
    // nothing.
    const text = attachment.text || label;
    return (
      <RemovableChip tooltip={text} label={label} onRemove={onRemove}>
        <span className={styles.label}>“{quotationPreview(text, PREVIEW_UNITS)}”</span>
      </RemovableChip>
    );
  }
  if (type === "image") {
    return (
      <RemovableChip tooltip={label} label={label} onRemove={onRemove}>
        {upload?.thumbDataUrl ? <img src={upload.thumbDataUrl} alt={label} /> : <Icon name="image" small />}
        <span className={styles.label}>{label}</span>
      </RemovableChip>
    );
  }
  // Only a file takes over the note of its upload. Without a note the tooltip is undefined.
  const note = type === "file" ? upload?.note : undefined;
  return (
    <RemovableChip tooltip={note && errorText(note, t)} label={label} onRemove={onRemove}>
      <Icon name={type === "chapter" ? "description" : "insert_drive_file"} small />
      <span className={styles.label}>{label}</span>
    </RemovableChip>
  );
}

interface RemovableChipProps {
  /**
   * May be undefined but not left out, so each caller has to decide about it.
   */
  tooltip: string | undefined;
  /** Names the thing that the button takes away. */
  label: string;
  failed?: boolean;
  onRemove: () => void;
  children: ReactNode;
}

/**
 * `failed` is turned into undefined when false, so the attribute is absent then instead of reading
 * "false", which a style rule for its mere presence would match.
 */
function RemovableChip({ tooltip, label, failed, onRemove, children }: RemovableChipProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <Tooltip label={tooltip} placement="top" multiline>
      <span className={styles.chip} data-failed={failed || undefined}>
        <Chip onRemove={onRemove} removeLabel={t("common.removeNamed", { name: label })}>
          {children}
        </Chip>
      </span>
    </Tooltip>
  );
}

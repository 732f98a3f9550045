/*
 * Shows the picture from the tab's `dataUrl`, or a broken-image icon with the file name when there
 * is none.
 */
import { Icon } from "../kit/icon";
import type { FileTab } from "../store/file-tabs/file-tab";
import styles from "./file-editor.module.css";

export function ImagePreview({ file }: { file: FileTab }) {
  return (
    <div className={styles.picture}>
      {file.dataUrl ? (
        <img src={file.dataUrl} alt={file.name} />
      ) : (
        <p>
          <Icon name="broken_image" />
          {file.name}
        </p>
      )}
    </div>
  );
}

/*
 * Takes files for import by dropping or through the system's file picker. Both ways end in
 * `importFiles`, which turns the files into paths on the disk and hands these to the store. The
 * component itself remembers only whether something is being dragged over it, which decides which
 * of its two labels is shown.
 */
import { formatNames, MATERIAL_EXTENSIONS, MATERIAL_FORMATS } from "@tessary/shared-contracts";
import { type DragEvent, useRef, useState } from "react";
import { Button } from "../kit/button";
import { Icon } from "../kit/icon";
import { PressableRow } from "../kit/pressable-row";
import type { Lookup } from "../locales/translate";
import { sendAndTell } from "../shell/send-and-tell";
import { materialRequests } from "../store/materials/material-requests";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import styles from "./import-area.module.css";

/** What the file picker offers. Other files can be dropped, and are judged by the main process. */
const ACCEPTED = Object.values(MATERIAL_EXTENSIONS).flat().join(",");

export function ImportArea({ t }: { t: Lookup }) {
  const [dragOver, setDragOver] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  // The input is hidden, so the row and its button open the picker by clicking it from code.
  const pick = () => picker.current?.click();

  function drop(event: DragEvent) {
    // Without this the browser would handle the dropped file itself, for instance by opening it.
    event.preventDefault();
    // A drop ends the drag without a `dragleave`, so the mark must be taken away here.
    setDragOver(false);
    void importFiles([...event.dataTransfer.files]);
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: whoever cannot drag presses a button
    <div
      className={styles.area}
      data-drag-over={dragOver || undefined}
      onDragOver={(event) => {
        // An element accepts drops only if it cancels `dragover`; otherwise `onDrop` would not be
        // called.
        event.preventDefault();
        setDragOver(true);
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // `dragleave` also fires when the pointer moves onto a child of the area. The mark goes
        // only if the pointer enters something outside, or nothing known, as when it leaves the
        // window and `relatedTarget` is null.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDragOver(false);
      }}
      onDrop={drop}
    >
      <PressableRow
        className={styles.press}
        name={
          <>
            <Icon name="upload_file" />
            {/* Both keep their place: an area that shrank under the pointer would no longer be pointed at. */}
            <span className={styles.label}>
              <span data-shown={!dragOver}>
                {t("materials.import.dropzone", { formats: formatNames(MATERIAL_FORMATS) })}
              </span>
              <span data-shown={dragOver}>{t("materials.import.dropzoneActive")}</span>
            </span>
          </>
        }
        onOpen={pick}
      >
        <Button small onClick={pick}>
          {t("materials.import.browse")}
        </Button>
      </PressableRow>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        accept={ACCEPTED}
        onChange={({ target }) => {
          // Copied before the value is cleared, because clearing it also empties the input's list
          // of files.
          const files = [...(target.files ?? [])];
          target.value = ""; // the same files can be picked again
          void importFiles(files);
        }}
      />
    </div>
  );
}

async function importFiles(files: readonly File[]) {
  const { pathForImportFile } = materialRequests(useAppStore.desktop);
  // An empty path means that the file cannot be reached on the disk. Such files are left out, and
  // the rest is imported: of three files with one empty path, two go on.
  const paths = files.map(pathForImportFile).filter((path) => path !== "");
  if (paths.length > 0) {
    await sendAndTell(() => useAppStore.getState().importMaterialFiles(paths), "materials.import.failedTitle");
  } else if (files.length > 0) {
    // Reached only when files were given and none has a path. An empty choice stays silent.
    tellAuthor(useAppStore, "warning", "materials.toast.pathUnavailable");
  }
}

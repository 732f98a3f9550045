/*
 * Shows one picture of the gallery in a dialog, with its words and actions. It does not hold the
 * choice itself: the side buttons and the arrow keys both go through `step`, which hands the
 * neighbour to `onSelect`, and the caller answers with a new `item`. The key listener is hung up
 * once and finds the current `step` through a ref.
 */
import { useEffect, useLayoutEffect, useRef } from "react";
import { Button } from "../kit/button";
import { Dialog } from "../kit/dialog";
import { Icon } from "../kit/icon";
import { IconButton } from "../kit/icon-button";
import type { Lookup } from "../locales/translate";
import { ActionButton, type PictureActions } from "./gallery-card";
import { ImageActionIcon } from "./image-action-icon";
import { type GalleryImage, wordsOfImageName } from "./picture-files";
import styles from "./preview-dialog.module.css";

interface PreviewDialogProps extends Pick<PictureActions, "onEdit" | "onAddAsset" | "onCopy"> {
  item: GalleryImage;
  /** The whole gallery: the preview walks through all its pages, and begins anew behind the last picture. */
  results: readonly GalleryImage[];
  onClose: () => void;
  onSelect: (item: GalleryImage) => void;
  t: Lookup;
}

export function PreviewDialog({ item, results, onClose, onSelect, onEdit, onAddAsset, onCopy, t }: PreviewDialogProps) {
  const step = (by: number) => {
    const at = results.findIndex(({ id }) => id === item.id);
    // Adding the length keeps the index from going below zero: from the first of 5 pictures, a
    // step back gives (0 - 1 + 5) % 5 = 4, the last.
    const next = results[(at + by + results.length) % results.length];
    // An `item` that is no longer among the results has no neighbours, so nothing is chosen.
    if (at >= 0 && next) onSelect(next);
  };
  const latestStep = useRef(step);
  // Without a dependency list this runs after every render. Otherwise the listener would go on
  // stepping from the picture that was open first.
  useLayoutEffect(() => {
    latestStep.current = step;
  });
  useEffect(() => {
    const hearKey = ({ key }: KeyboardEvent) => {
      if (key === "ArrowLeft") latestStep.current(-1);
      if (key === "ArrowRight") latestStep.current(1);
    };
    // On the way down: a dialog keeps the arrow keys that reach it.
    window.addEventListener("keydown", hearKey, true);
    // The `true` must be repeated, or the capturing listener would not be found and would stay.
    return () => window.removeEventListener("keydown", hearKey, true);
  }, []);

  return (
    <Dialog open bare title={t("imageGen.preview")} onClose={onClose}>
      <div className={styles.preview}>
        <IconButton large className={styles.close} icon="close" label={t("imageGen.dismiss")} onClick={onClose} />
        <div className={styles.stage}>
          {results.length > 1 && (
            <IconButton large icon="chevron_left" label={t("imageGen.previousImage")} onClick={() => step(-1)} />
          )}
          <div>
            {item.loading ? (
              <Icon name="progress_activity" turning />
            ) : (
              <img src={item.dataUrl || undefined} alt={item.prompt} />
            )}
          </div>
          {results.length > 1 && (
            <IconButton large icon="chevron_right" label={t("imageGen.nextImage")} onClick={() => step(1)} />
          )}
        </div>
        <footer>
          <p>{wordsOfImageName(item.prompt)}</p>
          <ActionButton action="copy" label={t("imageGen.copyPrompt")} onPress={() => onCopy(item)} />
          <Button onClick={() => onEdit(item)}>
            <ImageActionIcon name="edit" />
            {t("imageGen.edit")}
          </Button>
          <Button disabled={item.assetAdded} onClick={() => onAddAsset(item)}>
            <ImageActionIcon name={item.assetAdded ? "check" : "asset"} />
            {t(item.assetAdded ? "imageGen.addedToAssets" : "imageGen.addToAssets")}
          </Button>
        </footer>
      </div>
    </Dialog>
  );
}

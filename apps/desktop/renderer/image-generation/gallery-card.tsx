/*
 * Shows one picture of the gallery as a card with its badge, its prompt and buttons for what can
 * be done with it. It keeps no state: the look follows from the item, and each button gives that
 * same item to a callback of the parent.
 */
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { Icon } from "../kit/icon";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import styles from "./gallery-card.module.css";
import { type ImageAction, ImageActionIcon } from "./image-action-icon";
import { type GalleryImage, wordsOfImageName } from "./picture-files";

/**
 * Each receives the whole item, so one set of callbacks can serve all cards.
 */
export interface PictureActions {
  onPreview: (item: GalleryImage) => void;
  onEdit: (item: GalleryImage) => void;
  onAddAsset: (item: GalleryImage) => void;
  onCopy: (item: GalleryImage) => void;
  onDelete: (item: GalleryImage) => void;
}

interface GalleryCardProps extends PictureActions {
  item: GalleryImage;
  t: Lookup;
}

export function GalleryCard({ item, t, onPreview, onEdit, onAddAsset, onCopy, onDelete }: GalleryCardProps) {
  // These decide what the card shows. While loading, a turning icon takes the picture's place. A
  // source of "loaded" has no badge; other sources name their translation key. Once assetAdded is
  // set, the add button turns into a disabled check mark. A savedRelativePath disables deletion,
  // and the label of that button then says why.
  const { prompt, dataUrl, loading, source, assetAdded, savedRelativePath } = item;
  return (
    <article className={styles.card} aria-label={prompt}>
      <div className={styles.picture}>
        {loading ? <Icon name="progress_activity" turning /> : <img src={dataUrl || undefined} alt={prompt} />}
        {source !== "loaded" && <Badge className={styles.badge}>{t(`imageGen.badge.${source}`)}</Badge>}
        {assetAdded && <Icon className={styles.added} name="check" label={t("imageGen.addedToAssets")} />}
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form */}
        <div role="group" aria-label={t("imageGen.actions")} className={styles.actions}>
          <ActionButton action="preview" label={t("imageGen.preview")} onPress={() => onPreview(item)} />
          <ActionButton action="edit" label={t("imageGen.edit")} onPress={() => onEdit(item)} />
          <ActionButton
            action={assetAdded ? "check" : "asset"}
            label={t(assetAdded ? "imageGen.addedToAssets" : "imageGen.addToAssets")}
            disabled={assetAdded}
            onPress={() => onAddAsset(item)}
          />
          <ActionButton
            action="delete"
            label={t(savedRelativePath ? "imageGen.cannotDeleteAsset" : "imageGen.delete")}
            disabled={Boolean(savedRelativePath)}
            onPress={() => onDelete(item)}
          />
        </div>
      </div>
      <footer>
        <span title={prompt}>{wordsOfImageName(prompt)}</span>
        <ActionButton action="copy" label={t("imageGen.copyPrompt")} onPress={() => onCopy(item)} />
      </footer>
    </article>
  );
}

/**
 * What the action buttons under the picture and the copy button in the footer have in common.
 */
interface ActionButtonProps {
  action: ImageAction;
  /** Its name and its tooltip. */
  label: string;
  disabled?: boolean;
  onPress: () => void;
}

/**
 * The button holds only an icon, so the label is given twice: as its accessible name and as the
 * tooltip. A disabled button is asked to stay focusable, so that the keyboard still reaches it and
 * its label, which may hold the reason.
 */
export function ActionButton({ action, label, disabled, onPress }: ActionButtonProps) {
  return (
    <Tooltip label={label} placement="bottom">
      <Button
        quiet
        small
        aria-label={label}
        className={styles.action}
        disabled={disabled}
        focusableWhenDisabled
        onClick={onPress}
      >
        <ImageActionIcon name={action} />
      </Button>
    </Tooltip>
  );
}

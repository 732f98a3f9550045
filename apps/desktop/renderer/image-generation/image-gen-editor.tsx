/*
 * Draws the image page: the chosen model, the prompt with its reference picture, the gallery by
 * pages, and the dialogs for preview and editing. Lasting things such as prompt, keys and result
 * records come from the app store, while pictures, page, dialogs and errors live in a gallery
 * store made once for each project shown. Effects load the folder and read pictures as they come
 * into sight; the handlers pass the page object to functions that do the work and write back to
 * the same stores. Those functions may finish after the page has gone, which is why they get
 * stores and not component state.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import { Button } from "../kit/button";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { Select } from "../kit/select";
import { TextArea } from "../kit/text-area";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { type ImageSlot, imageChoices, resolveImageSlot } from "./choose-model";
import { ImageEditDialog } from "./edit/image-edit-dialog";
import { generateVariants, saveEdit } from "./edit-pictures";
import { ACCEPTED_TYPES, createGallery, pageCount, pageOf, shownPage } from "./gallery";
import { GalleryCard, type PictureActions } from "./gallery-card";
import { generatePictures } from "./generate-pictures";
import styles from "./image-gen-editor.module.css";
import type { ImagePage } from "./image-page";
import { addToAssets, copyPrompt, deletePicture } from "./keep-picture";
import { Pager } from "./pager";
import { PreviewDialog } from "./preview-dialog";

/** Pictures that an image model paints after the author's words. */
export function ImageGenEditor() {
  // The path serves as key, so a change of project mounts a new component with a new gallery;
  // without it, the pictures of the old project would stay on show.
  const path = useAppStore((state) => state.currentProject?.path);
  return <ProjectPictures key={path} />;
}

/**
 * Must be mounted anew for each project, because its gallery holds on to the path that was open
 * when it was created.
 */
function ProjectPictures() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const hasProject = useAppStore((state) => state.currentProject !== null);
  const keys = useAppStore((state) => state.modelConfig.keys);
  const preferredRef = useAppStore((state) => state.selectedImageRef);
  // Only the id is selected, so the component draws again when a newer result comes in front, not
  // at each change of the list.
  const newestResult = useAppStore((state) => state.imageGenResultsMeta[0]?.id);
  const { reconcileImageGenForModel } = useAppStore.getState();
  // Kept while keys and preference stay the same, so that the slot remains one object and the
  // choices built from it are not worked out at each keystroke.
  const slot = useMemo(() => resolveImageSlot(keys, preferredRef), [keys, preferredRef]);

  // The function form runs once for each mount. A gallery made in the body would be a new, empty
  // one at each drawing.
  const [page] = useState<ImagePage>(() => ({ app: useAppStore, gallery: createGallery(useAppStore) }));
  const gallery = useStore(page.gallery);
  // The functions are created once with the gallery and never replaced, so effects that list them
  // do not run again on their account.
  const { images, pageIndex, previewId, editing, error, load, readInSight, enter } = gallery;
  const { setState } = page.gallery;

  const modelId = slot?.entry.id;
  useEffect(() => reconcileImageGenForModel(modelId), [reconcileImageGenForModel, modelId]);
  // The function that enter answers is the effect's cleanup: on leaving, the reading loop stops
  // after the file it is at. Entering again sets the flag back, so a repeated mount works too.
  useEffect(enter, [enter]);
  // Also for pictures of a generation that began before the author left the page and came back.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new result means a new file
  useEffect(() => {
    // Safe to repeat, since load leaves out pictures whose path is already in the gallery.
    void load();
  }, [load, newestResult]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever brings other pictures into sight
  useEffect(() => {
    // Each picture read changes the images and so brings this effect up again. That comes to rest:
    // a call during reading returns early, and the far pages are written only if one of them still
    // holds data.
    void readInSight();
  }, [readInSight, images, pageIndex, previewId, editing]);

  // Looked up by id at each drawing, so the dialog gets the newest data of the picture, and
  // disappears when the picture is deleted.
  const previewed = images.find(({ id }) => id === previewId);
  // Without an open dialog the id is undefined, which matches no picture.
  const edited = images.find(({ id }) => id === editing?.id);
  const actions: PictureActions = {
    onPreview: ({ id }) => setState({ previewId: id }),
    // Closes the preview in the same step, so the two dialogs are never open together. The new
    // object marks this opening; work begun in an earlier one can tell that the dialog is no
    // longer its own.
    onEdit: ({ id }) => setState({ previewId: undefined, editing: { id } }),
    onAddAsset: (item) => void addToAssets(page, item),
    onCopy: (item) => void copyPrompt(page, item),
    onDelete: (item) => void deletePicture(page, item),
  };

  return (
    <div className={styles.page}>
      <p className={styles.model}>
        {slot ? (
          <>
            <i />
            <ChosenModel slot={slot} />
          </>
        ) : (
          <>
            {t("imageGen.noModel")}
            <Button small quiet onClick={() => useAppStore.getState().setSettingsDialogOpen(true, "model")}>
              {t("settings.emptyAction")}
            </Button>
          </>
        )}
      </p>
      <PromptBox page={page} slot={slot} />
      {!hasProject && <p className={styles.hint}>{t("imageGen.noProject")}</p>}
      {error && (
        <Notice
          tone="danger"
          role="alert"
          actions={
            <IconButton icon="close" label={t("imageGen.dismiss")} onClick={() => setState({ error: undefined })} />
          }
        >
          {error}
        </Notice>
      )}
      {images.length === 0 ? (
        <EmptyState title={t("imageGen.noResults")} />
      ) : (
        <div className={styles.gallery}>
          {pageOf(gallery).map((item) => (
            <GalleryCard key={item.id} item={item} t={t} {...actions} />
          ))}
        </div>
      )}
      {pageCount(images) > 1 && (
        <Pager
          page={shownPage(gallery)}
          total={pageCount(images)}
          onChange={(index) => setState({ pageIndex: index })}
          t={t}
        />
      )}
      {previewed && (
        <PreviewDialog
          item={previewed}
          results={images}
          onClose={() => setState({ previewId: undefined })}
          onSelect={actions.onPreview}
          onEdit={actions.onEdit}
          onAddAsset={actions.onAddAsset}
          onCopy={actions.onCopy}
          t={t}
        />
      )}
      {edited && (
        <ImageEditDialog
          item={edited}
          onCancel={() => setState({ editing: undefined })}
          onSave={(result) =>
            result.intent === "save" ? saveEdit(page, edited, result) : generateVariants(page, slot, edited, result)
          }
        />
      )}
    </div>
  );
}

/** The author's words, with the picture that the model is to work from. */
function PromptBox({ page, slot }: { page: ImagePage; slot: ImageSlot | undefined }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const hasProject = useAppStore((state) => state.currentProject !== null);
  const prompt = useAppStore((state) => state.imageGenPrompt);
  // From the page's own gallery, so the reference picture goes when the project changes, unlike
  // the prompt, which is in the app store.
  const { reference, runs, attach } = useStore(page.gallery);
  // The file input is hidden; the button beside it opens the file choice by clicking it through
  // this ref.
  const chooser = useRef<HTMLInputElement>(null);
  // A count and not a flag, because variants from the edit dialog can run beside a generation; the
  // page is free again only when the last has ended.
  const isBusy = runs > 0;
  return (
    <div className={styles.prompt}>
      <TextArea
        rows={4}
        value={prompt}
        onValueChange={useAppStore.getState().setImageGenPrompt}
        placeholder={t("imageGen.promptPlaceholder")}
        aria-label={t("imageGen.promptPlaceholder")}
      />
      {reference && (
        <div className={styles.reference}>
          <img src={reference.dataUrl} alt="" />
          <IconButton
            icon="close"
            label={t("imageGen.removeUpload")}
            onClick={() => page.gallery.setState({ reference: undefined })}
          />
        </div>
      )}
      <footer>
        <input
          ref={chooser}
          type="file"
          hidden
          accept={ACCEPTED_TYPES.join(",")}
          onChange={({ currentTarget }) => {
            // Taken out before the value is cleared, as clearing also empties the list of files. A
            // cancelled choice leaves it undefined.
            const [file] = currentTarget.files ?? [];
            // Or the same file could not be picked again.
            currentTarget.value = "";
            // The type is checked again in attach, because the accept attribute is only a hint
            // that the file dialog lets people get round.
            if (file) void attach(file);
          }}
        />
        <IconButton
          large
          icon="add_photo_alternate"
          label={t("imageGen.uploadImage")}
          onClick={() => chooser.current?.click()}
        />
        <Button
          primary
          icon={reference ? "edit" : "auto_awesome"}
          busy={isBusy}
          disabled={!hasProject || !prompt.trim() || !slot}
          onClick={() => slot && generatePictures(page, slot)}
        >
          {t(`imageGen.${reference ? (isBusy ? "editing" : "editMode") : isBusy ? "generating" : "generate"}`)}
        </Button>
      </footer>
    </div>
  );
}

/** A name where there is nothing to choose, else the choice. */
function ChosenModel({ slot }: { slot: ImageSlot }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const keys = useAppStore((state) => state.modelConfig.keys);
  // Built with the current slot, so that the choice in use can be found among them by its entry.
  const choices = useMemo(() => imageChoices(keys, slot), [keys, slot]);
  // The select below uses positions as values, turned to text and back: "1" is the second choice.
  // A position that finds nothing clears the preference.
  if (choices.length < 2) return nameOf(slot);
  return (
    <Select
      quiet
      aria-label={t("imageGen.model")}
      value={String(choices.findIndex(({ entry }) => entry === slot.entry))}
      options={choices.map((choice, index) => ({ value: String(index), label: nameOf(choice) }))}
      onValueChange={(index) => useAppStore.getState().setSelectedImageRef(choices[Number(index)]?.ref ?? null)}
    />
  );
}

/**
 * Used both as plain content and as the label of an option, so the two look the same.
 */
const nameOf = ({ key, entry }: ImageSlot) => (
  <>
    {key.name} <span>· {entry.alias}</span>
  </>
);

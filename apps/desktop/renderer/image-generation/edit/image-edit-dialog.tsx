/*
 * Shows one picture in a dialog where it can be painted on, masked and cropped. React keeps only
 * the pen and the button that is busy; the steps, the crop and the drawing belong to the store
 * from createPictureEdit. An effect gives that store the three canvases and the picture, and
 * pointer events on the overlay reach it as points in layer pixels. Saving or generating encodes
 * the layers and passes the result to onSave, and the caller decides when the dialog closes.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { Button } from "../../kit/button";
import { Dialog } from "../../kit/dialog";
import type { IconName } from "../../kit/icon";
import { Slider } from "../../kit/slider";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { useAppStore } from "../../store/use-app-store";
import type { Point } from "./geometry";
import styles from "./image-edit-dialog.module.css";
import { createPictureEdit, type EditTool, type Pen } from "./picture-edit";
import { ToolButton } from "./tool-button";

/**
 * The type is PNG whatever the picture was before, because the layers are written anew. The mask
 * is left out when its layer has no paint.
 */
export interface ImageEditResult {
  b64Json: string;
  mimeType: "image/png";
  /** White where the author masked the picture, see-through elsewhere; for variants the other way round. */
  maskB64Json?: string;
  /** Keep the picture, or have the model make variants of it. */
  intent: "save" | "generate";
}

interface ImageEditDialogProps {
  item: { dataUrl: string };
  onCancel: () => void;
  /** The dialog is busy until it settles, and stays open unless the page closes it. */
  onSave: (result: ImageEditResult) => Promise<void>;
}

/**
 * The names also build the translation keys of the labels, and the store chooses by them in move
 * and release. A new tool needs a text and a branch there.
 */
const TOOLS: readonly { tool: EditTool; icon: IconName }[] = [
  { tool: "brush", icon: "brush" },
  { tool: "circle", icon: "radio_button_unchecked" },
  { tool: "mask", icon: "texture" },
  { tool: "crop", icon: "crop" },
];
/**
 * The first one is the colour of a new pen. Each serves as a React key, so none may occur twice.
 */
const COLOR_SWATCHES = ["#ff4d4f", "#faad14", "#52c41a", "#1677ff", "#ffffff", "#111827"] as const;
/**
 * In pixels of the layers: a stroke of 12 looks 6 wide on a layer that is shown at half its size.
 */
const PEN_SIZE = { min: 2, max: 64, initial: 12 };

/** The author paints on a picture, masks and crops it. */
export function ImageEditDialog(props: ImageEditDialogProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Passed as a function, so the store is made on the first render and kept afterwards. It lives
  // here and not in PictureEditor because leave has to read it.
  const [edit] = useState(createPictureEdit);
  async function leave() {
    // The index is -1 until the picture has loaded and 0 at its first step. An author who has
    // undone everything is back at 0 and is not asked, although the undone steps are lost. A crop
    // that is selected but not applied is no step either.
    const isUntouched = edit.getState().index <= 0;
    const isSure =
      isUntouched ||
      (await requestConfirm({
        title: t("imageGen.editor.discardTitle"),
        message: t("imageGen.editor.discardMessage"),
        confirmLabel: t("imageGen.editor.discard"),
        variant: "danger",
      }));
    if (isSure) props.onCancel();
  }
  // The editor's onCancel comes after the spread and replaces the one from the props, so its
  // cancel button asks the same question as closing the dialog.
  return (
    <Dialog open bare title={t("imageGen.editMode")} onClose={() => void leave()}>
      <PictureEditor {...props} edit={edit} onCancel={() => void leave()} t={t} />
    </Dialog>
  );
}

interface PictureEditorProps extends ImageEditDialogProps {
  edit: ReturnType<typeof createPictureEdit>;
  t: Lookup;
}

function PictureEditor({ item: { dataUrl }, edit, onCancel, onSave, t }: PictureEditorProps) {
  // Without a selector this renders again on every change of the store. Strokes go straight to the
  // canvases, so a move seldom causes that. The methods work on variables of their closure and not
  // on "this", which is why they can be taken out of the store here.
  const { steps, index, crop, isMasked, showStep, applyCrop, resetCrop, ...gestures } = useStore(edit);
  // The store gets the pen with each press and keeps it for that gesture, so a change here takes
  // effect with the next one.
  const [pen, setPen] = useState<Pen>({ tool: "brush", colour: COLOR_SWATCHES[0], size: PEN_SIZE.initial });
  // Undefined while idle. The value tells which button shows that it is busy; both are disabled
  // meanwhile.
  const [busyWith, setBusyWith] = useState<ImageEditResult["intent"]>();
  const image = useRef<HTMLCanvasElement>(null);
  const overlay = useRef<HTMLCanvasElement>(null);
  const mask = useRef<HTMLCanvasElement>(null);

  // Effects run after the canvases are in the page, so the refs are filled. The mask canvas is
  // hidden and never left out, since this needs all three. A new dataUrl starts over on the same
  // canvases, without the former steps.
  useEffect(() => {
    if (!image.current || !overlay.current || !mask.current) return;
    void edit.getState().open({ image: image.current, overlay: overlay.current, mask: mask.current }, dataUrl);
  }, [edit, dataUrl]);

  // Only for "generate" is the mask turned inside out.
  async function handOver(intent: ImageEditResult["intent"]) {
    setBusyWith(intent);
    try {
      await onSave({ ...(await gestures.encode(intent === "generate")), mimeType: "image/png", intent });
    } catch (error) {
      // A failed encoding ends here as well as a rejected onSave. The dialog stays open, and the
      // buttons work again after the finally.
      console.warn("[image-edit] the picture was not handed over:", errorMessage(error));
    } finally {
      setBusyWith(undefined);
    }
  }

  // This shows the first step and deletes nothing: the later steps can be redone until the author
  // draws again.
  async function askAndReset() {
    const isSure = await requestConfirm({
      title: t("imageGen.resetTitle"),
      message: t("imageGen.resetConfirm"),
      confirmLabel: t("imageGen.reset"),
    });
    if (isSure) await showStep(0);
  }

  return (
    <div className={styles.editor}>
      <header>
        <div>
          {TOOLS.map(({ tool, icon }) => (
            <ToolButton
              key={tool}
              icon={icon}
              label={t(`imageGen.editor.${tool}`)}
              active={pen.tool === tool}
              onClick={() => setPen({ ...pen, tool })}
            />
          ))}
        </div>
        {pen.tool === "crop" ? (
          <div>
            <Button small disabled={!crop} onClick={applyCrop}>
              {t("imageGen.editor.applyCrop")}
            </Button>
            <Button small disabled={!crop} onClick={resetCrop}>
              {t("imageGen.editor.cancelCrop")}
            </Button>
          </div>
        ) : (
          <>
            <Colours t={t} colour={pen.colour} onChange={(colour) => setPen({ ...pen, colour })} />
            <Slider
              className={styles.size}
              aria-label={t("imageGen.editor.size")}
              min={PEN_SIZE.min}
              max={PEN_SIZE.max}
              value={pen.size}
              onValueChange={(size) => setPen({ ...pen, size })}
            />
          </>
        )}
        <div>
          <ToolButton
            icon="restart_alt"
            label={t("imageGen.reset")}
            disabled={index <= 0}
            onClick={() => void askAndReset()}
          />
          <ToolButton
            icon="undo"
            label={t("imageGen.editor.undo")}
            disabled={index <= 0}
            onClick={() => void showStep(index - 1)}
          />
          <ToolButton
            icon="redo"
            label={t("imageGen.editor.redo")}
            disabled={index >= steps.length - 1}
            onClick={() => void showStep(index + 1)}
          />
        </div>
        <div className={styles.ends}>
          <Button quiet onClick={onCancel}>
            {t("common.cancel")}
          </Button>
          <Tooltip label={t("imageGen.editor.generateHint")}>
            <Button
              busy={busyWith === "generate"}
              disabled={busyWith !== undefined}
              onClick={() => void handOver("generate")}
            >
              {t(busyWith === "generate" ? "imageGen.generating" : "imageGen.editor.generate")}
            </Button>
          </Tooltip>
          <Button
            primary
            busy={busyWith === "save"}
            disabled={busyWith !== undefined}
            onClick={() => void handOver("save")}
          >
            {t(busyWith === "save" ? "imageGen.editor.saving" : "imageGen.editor.save")}
          </Button>
        </div>
      </header>
      <div className={styles.stage}>
        <div className={styles.layers}>
          <canvas ref={image} />
          <canvas
            ref={overlay}
            className={styles.overlay}
            onPointerDown={(event) => {
              // Only the main button starts a gesture. The store ignores moves and releases that
              // no press came before.
              if (event.button !== 0) return;
              // The overlay keeps receiving the pointer when it leaves the canvas. Otherwise a
              // release outside would be missed and the gesture would go on.
              event.currentTarget.setPointerCapture(event.pointerId);
              gestures.press(pointOn(event), pen);
            }}
            onPointerMove={(event) => gestures.move(pointOn(event))}
            onPointerUp={(event) => gestures.release(pointOn(event))}
            onPointerCancel={gestures.cancelGesture}
          />
          <canvas ref={mask} className={styles.mask} hidden={pen.tool !== "mask" && !isMasked} />
        </div>
      </div>
    </div>
  );
}

interface ColoursProps {
  t: Lookup;
  colour: string;
  onChange: (colour: string) => void;
}

/**
 * The pressed swatch is found by comparing strings. The colour input yields lower-case "#rrggbb",
 * the form of the swatches, so picking the same colour there marks the swatch too.
 */
function Colours({ t, colour, onChange }: ColoursProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form
    <div role="group" aria-label={t("imageGen.editor.colour")} className={styles.colours}>
      {COLOR_SWATCHES.map((swatch, at) => (
        <button
          key={swatch}
          type="button"
          aria-label={`${t("imageGen.editor.colour")} ${at + 1}`}
          aria-pressed={swatch === colour}
          style={{ background: swatch }}
          onClick={() => onChange(swatch)}
        />
      ))}
      <input
        type="color"
        aria-label={t("imageGen.editor.customColour")}
        value={colour}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    </div>
  );
}

/** In pixels of the layer, which may be shown smaller. A captured pointer can lie outside. */
function pointOn({ currentTarget, clientX, clientY }: PointerEvent<HTMLCanvasElement>): Point {
  // For a layer of 1400 pixels that is shown 700 wide from 100 on, a pointer at 450 gives 350 /
  // 700 * 1400 = 700, and one at 50 gives -100.
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return {
    x: ((clientX - left) / width) * currentTarget.width,
    y: ((clientY - top) / height) * currentTarget.height,
  };
}

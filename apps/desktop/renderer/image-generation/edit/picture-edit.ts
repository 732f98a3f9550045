/*
 * Runs one edit: it draws on three canvases and keeps a list of steps for undo and redo. Steps,
 * crop and mask flag are store state, while the canvases, the running gesture and two counters
 * stay in the closure and cause no render. After open, a gesture goes through press, move and
 * release. The release records a step, except for a crop, which waits for applyCrop. showStep
 * paints a recorded step back, and encode reads the layers as they are.
 */
import { createStore, type StoreApi } from "zustand";
import { readFileAsDataUrl } from "../../store/attachments/compress-image";
import { dataUrlToBase64 } from "../picture-files";
import {
  canvasHasPaint,
  clear,
  contextOf,
  cropCanvas,
  drawEllipse,
  drawSegment,
  drawSelection,
  inverseOf,
  resize,
  withAlpha,
} from "./draw";
import { addStep, type EditHistory } from "./edit-history";
import { normalizeRect, type Point, type Rect, workingSize } from "./geometry";

export type EditTool = "brush" | "circle" | "mask" | "crop";

export interface Pen {
  tool: EditTool;
  /** Six hexadecimal digits behind "#". */
  colour: string;
  /**
   * In pixels of the layers, like the points.
   */
  size: number;
}

/** Three drawing surfaces of one size, over each other. */
export interface Layers {
  image: HTMLCanvasElement;
  /** What a gesture is about to do. */
  overlay: HTMLCanvasElement;
  mask: HTMLCanvasElement;
}

/** Both layers as PNG files, which are still being written when the step begins. */
interface Step {
  image: Promise<Blob | null>;
  /** Absent while nothing is masked. */
  mask: Promise<Blob | null> | undefined;
}

export interface PictureEdit extends EditHistory<Step> {
  /**
   * The selection that waits for applyCrop. It may reach beyond the layers, since cropCanvas
   * limits it.
   */
  crop: Rect | undefined;
  /**
   * Decides whether a step gets a mask. It can stay true after a crop has cut all the paint away,
   * so encode looks at the pixels instead.
   */
  isMasked: boolean;
  /** Begins anew with this picture. One that cannot be read leaves the layers as they are. */
  open(layers: Layers, dataUrl: string): Promise<void>;
  press(point: Point, pen: Pen): void;
  move(point: Point): void;
  release(point: Point): void;
  cancelGesture(): void;
  applyCrop(): void;
  resetCrop(): void;
  showStep(index: number): Promise<void>;
  /** The picture, and the mask if there is one, in Base64. An image model changes what is see-through in its mask. */
  encode(forModel: boolean): Promise<{ b64Json: string; maskB64Json?: string }>;
}

const MASK_ALPHA = 0.45;
const MIN_CROP_PX = 8;

export const createPictureEdit = (): StoreApi<PictureEdit> =>
  createStore<PictureEdit>()((set, get) => {
    let layers: Layers | undefined;
    let gesture: { pen: Pen; start: Point; last: Point } | undefined;
    /** Pictures load late: only the one opened last may still appear, and only the step asked for last. */
    let newestPicture = 0;
    let newestStep = 0;

    // Call this after the drawing is done: the layers are taken as they are at this moment.
    function record() {
      if (!layers) return;
      const step = { image: toPng(layers.image), mask: get().isMasked ? toPng(layers.mask) : undefined };
      set((history) => addStep(history, step));
    }

    function drawStroke(from: Point, to: Point, { tool, colour, size }: Pen) {
      if (!layers) return;
      // A mask stroke goes onto two layers: in see-through colour on the image, and in solid white
      // on the mask.
      drawSegment(layers.image, from, to, tool === "mask" ? withAlpha(colour, MASK_ALPHA) : colour, size);
      if (tool !== "mask") return;
      drawSegment(layers.mask, from, to, "#ffffff", size);
      // Set once and not at each move, which would render the editor again every time.
      if (!get().isMasked) set({ isMasked: true });
    }

    function resetCrop() {
      if (layers) clear(layers.overlay);
      set({ crop: undefined });
    }

    return {
      steps: [],
      index: -1,
      crop: undefined,
      isMasked: false,

      async open(opened, dataUrl) {
        layers = opened;
        newestPicture += 1;
        const own = newestPicture;
        const picture = await loadPicture(dataUrl);
        // A picture that cannot be read, or that a later open has overtaken, changes nothing.
        if (!picture || own !== newestPicture) return;
        // A step of the former picture that is still loading becomes outdated and can't paint over
        // this one.
        newestStep += 1;
        gesture = undefined;
        const size = workingSize({ width: picture.naturalWidth, height: picture.naturalHeight });
        // Setting the size also empties the layers, so the old mask and overlay go with it.
        for (const layer of Object.values(opened)) resize(layer, size);
        contextOf(opened.image).drawImage(picture, 0, 0, size.width, size.height);
        // The history is emptied before record, so the new picture becomes step 0.
        set({ steps: [], index: -1, crop: undefined, isMasked: false });
        record();
      },

      press(point, pen) {
        // Overtakes a step that is still loading, which would otherwise wipe out what is drawn
        // now.
        newestStep += 1;
        gesture = { pen, start: point, last: point };
        resetCrop();
      },

      move(point) {
        if (!gesture || !layers) return;
        const { pen, start, last } = gesture;
        // Brush and mask paint at once, from the last point to this one. The other tools only
        // redraw a preview on the overlay, from where the gesture started.
        if (pen.tool === "brush" || pen.tool === "mask") {
          drawStroke(last, point, pen);
          gesture.last = point;
          return;
        }
        clear(layers.overlay);
        const rect = normalizeRect(start, point);
        // A quarter of the pen, but at least 2: a size of 12 gives 3, and a size of 4 gives 2. The
        // finished circle has the full size.
        const lineWidth = Math.max(2, pen.size / 4);
        if (pen.tool === "circle") drawEllipse(layers.overlay, rect, pen.colour, lineWidth);
        else drawSelection(layers.overlay, rect, lineWidth);
      },

      release(point) {
        if (!gesture || !layers) return;
        const { pen, start } = gesture;
        gesture = undefined;
        const rect = normalizeRect(start, point);
        if (pen.tool === "crop") {
          set({ crop: rect });
          return;
        }
        if (pen.tool === "circle") {
          drawEllipse(layers.image, rect, pen.colour, pen.size);
          clear(layers.overlay);
        }
        record();
      },

      cancelGesture() {
        gesture = undefined;
        if (layers) clear(layers.overlay);
      },

      applyCrop() {
        const { crop } = get();
        // A selection with a side below 8 pixels, such as a mere click leaves, is not applied and
        // stays as it is.
        if (!layers || !crop || crop.width < MIN_CROP_PX || crop.height < MIN_CROP_PX) return;
        cropCanvas(layers.image, crop);
        cropCanvas(layers.mask, crop);
        // Keeps the three layers at one size, and wipes the selection off the overlay.
        resize(layers.overlay, layers.image);
        set({ crop: undefined });
        record();
      },
      resetCrop,

      async showStep(index) {
        const step = get().steps[index];
        if (!step) return;
        newestStep += 1;
        const own = newestStep;
        // Both pictures are loaded before a layer is touched, so the author never sees one without
        // the other.
        const [image, mask] = await Promise.all([loadStep(step.image), loadStep(step.mask)]);
        if (!layers || !image || own !== newestStep) return;
        // The size comes from the step, so going back past a crop restores the larger layers.
        for (const layer of Object.values(layers)) resize(layer, image);
        contextOf(layers.image).drawImage(image, 0, 0);
        if (mask) contextOf(layers.mask).drawImage(mask, 0, 0);
        image.close();
        mask?.close();
        // Looks at the pixels, as a recorded mask may have lost its paint to a crop.
        set({ index, crop: undefined, isMasked: mask !== undefined && canvasHasPaint(layers.mask) });
      },

      async encode(forModel) {
        if (!layers) return { b64Json: "" };
        const { image, mask } = layers;
        // Both layers are captured before the first await, so strokes made while the files are
        // written don't get into one of them alone.
        const masked = canvasHasPaint(mask) ? toPng(forModel ? inverseOf(mask) : mask) : undefined;
        const b64Json = await toBase64(toPng(image));
        return masked ? { b64Json, maskB64Json: await toBase64(masked) } : { b64Json };
      },
    };
  });

async function loadStep(written: Promise<Blob | null> | undefined): Promise<ImageBitmap | undefined> {
  const png = await written;
  return png ? createImageBitmap(png) : undefined;
}

/** Takes what the layer shows at this moment, and writes it while the author goes on. */
const toPng = (canvas: HTMLCanvasElement): Promise<Blob | null> =>
  new Promise((resolve) => canvas.toBlob(resolve, "image/png"));

/**
 * Fails where loadStep would pass over a missing file, because a result without its picture is of
 * no use to the caller.
 */
async function toBase64(written: Promise<Blob | null>): Promise<string> {
  const png = await written;
  if (!png) throw new Error("The picture cannot be written");
  return dataUrlToBase64(await readFileAsDataUrl(png));
}

/**
 * Never rejects: an error resolves to undefined, which open takes as nothing to show.
 */
function loadPicture(dataUrl: string): Promise<HTMLImageElement | undefined> {
  return new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(picture);
    picture.onerror = () => resolve(undefined);
    picture.src = dataUrl;
  });
}

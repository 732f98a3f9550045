/*
 * Holds the image editor's settings in the store and mirrors them to the storage. Parameters,
 * family and the custom size mark change together through one function, which writes them after a
 * short delay; model, prompt and results are written at once. Choosing a model decides the family,
 * and a new family decides which parameters survive. Prompt and results are cleared when the
 * project changes, except when the first project opened is the one from the last run.
 */
import { isRecord, listOf, type ModelRef, modelRefSchema } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { loadLastProject } from "../project/last-project";
import { registerProjectReset } from "../project-reset";
import { storage } from "../storage";
import {
  defaultParamsFor,
  detectImageFamily,
  type ImageFamily,
  type ImageGenParams,
  isCustomSize,
  isPresetSize,
  sanitizeParams,
  supportsCustomSize,
} from "./image-families";
import { createParameterKeeper, readPersisted } from "./kept-parameters";

export interface ImageGenResultMeta {
  /** The time in milliseconds, "-" and the image's place in its batch. */
  id: string;
  prompt: string;
  /** Inside the project. */
  tempRelativePath: string;
  mimeType: string;
  /** It was added to the asset library. */
  assetAdded?: boolean;
  source: string;
}

/** The image editor's settings, across pages and restarts. */
export interface ImageGenSlice {
  /** The parameters that the chosen model takes. */
  imageGenFamily: ImageFamily;
  imageGenParams: ImageGenParams;
  /** The author types width and height. */
  imageGenCustomSize: boolean;
  selectedImageRef: ModelRef | null;
  imageGenPrompt: string;
  /** Newest first. */
  imageGenResultsMeta: ImageGenResultMeta[];

  setSelectedImageRef(ref: ModelRef | null): void;
  /** Keeps of the parameters what the model takes. */
  reconcileImageGenForModel(modelId: string | null | undefined): void;
  setImageGenParam<Name extends keyof ImageGenParams>(name: Name, value: ImageGenParams[Name]): void;
  setImageGenCustomSize(customSize: boolean): void;
  setImageGenCustomDimensions(width: number, height: number): void;
  resetImageGenParams(): void;
  setImageGenPrompt(prompt: string): void;
  prependImageGenResults(results: ImageGenResultMeta[]): void;
  markResultAsset(resultId: string): void;
  clearImageGenResults(): void;
}

/**
 * With 198 results kept and 5 new ones, the 3 oldest drop out.
 */
const MAX_RESULTS = 200;

export const createImageGenSlice: CreateSlice<ImageGenSlice> = (set, get) => {
  const { family, params, customSize } = readPersisted();
  const keep = createParameterKeeper();

  // Prompt and results belong to the project that was open when the window last ran. When it opens again, they stay.
  let formerProject = loadLastProject()?.path;
  registerProjectReset(() => {
    const isBack = formerProject !== undefined && formerProject === get().currentProject?.path;
    // The exception holds for the first reset alone. Without this line, leaving the project and
    // coming back later in the same run could count as a return after a restart.
    formerProject = undefined;
    if (isBack) return;
    get().setImageGenPrompt("");
    get().clearImageGenResults();
  });

  type Parameters = Pick<ImageGenSlice, "imageGenFamily" | "imageGenParams" | "imageGenCustomSize">;
  // The keeper replaces the whole stored record, so the full set is read back after `set`, even
  // when only one part has changed. Changes less than 200 ms apart end in a single write.
  function change(changed: Partial<Parameters>) {
    set(changed);
    const { imageGenFamily, imageGenParams, imageGenCustomSize } = get();
    keep({ version: 2, family: imageGenFamily, params: imageGenParams, customSize: imageGenCustomSize });
  }

  function changeResults(imageGenResultsMeta: ImageGenResultMeta[]) {
    storage.set("imageGenResultsMeta", imageGenResultsMeta);
    set({ imageGenResultsMeta });
  }

  // Stored values may be damaged: a model reference that the schema refuses becomes null, and list
  // entries that are no results are dropped one by one.
  return {
    imageGenFamily: family,
    imageGenParams: params,
    imageGenCustomSize: customSize,
    selectedImageRef: modelRefSchema.safeParse(storage.get("selectedImageRef")).data ?? null,
    imageGenPrompt: storage.getString("imageGenPrompt", ""),
    imageGenResultsMeta: listOf(storage.get("imageGenResultsMeta")).filter(isResult),

    setSelectedImageRef(selectedImageRef) {
      storage.set("selectedImageRef", selectedImageRef);
      set({ selectedImageRef });
      // Without a model the family is the fallback, so a size of "auto" turns into 1024x1024.
      get().reconcileImageGenForModel(selectedImageRef?.modelId);
    },

    reconcileImageGenForModel(modelId) {
      const imageGenFamily = detectImageFamily(modelId);
      const state = get();
      if (imageGenFamily === state.imageGenFamily) {
        // The parameters stay as they are, but the current set is still written, which replaces a
        // record of version 1 with one of version 2.
        change({});
        return;
      }
      const imageGenParams = sanitizeParams(state.imageGenParams, imageGenFamily);
      // This has to look at the size after the clean-up: a typed 1600x900 becomes "auto" for
      // gpt-image-1, and the mark must go with it.
      const imageGenCustomSize = state.imageGenCustomSize && isCustomSize(imageGenParams.size, imageGenFamily);
      change({ imageGenFamily, imageGenParams, imageGenCustomSize });
    },

    // The value is taken unchecked; a change of family or the next start sanitizes it. Choosing a
    // preset size ends typing by hand, while another size leaves the mark alone.
    setImageGenParam(name, value) {
      const { imageGenParams, imageGenFamily } = get();
      const isPreset = name === "size" && isPresetSize(value, imageGenFamily);
      change({ imageGenParams: { ...imageGenParams, [name]: value }, ...(isPreset && { imageGenCustomSize: false }) });
    },

    setImageGenCustomSize(imageGenCustomSize) {
      const { imageGenFamily, imageGenParams } = get();
      if (imageGenCustomSize === get().imageGenCustomSize) return;
      if (imageGenCustomSize && !supportsCustomSize(imageGenFamily)) return;
      // Switching on keeps the current size, even "auto", until dimensions are typed. Switching
      // off returns to the family's first preset, so that no typed size stays behind.
      const { size } = imageGenCustomSize ? imageGenParams : defaultParamsFor(imageGenFamily);
      change({ imageGenCustomSize, imageGenParams: { ...imageGenParams, size } });
    },

    // Typing dimensions switches the custom size on by itself. A family without custom sizes
    // ignores the call.
    setImageGenCustomDimensions(width, height) {
      const { imageGenFamily, imageGenParams } = get();
      if (!supportsCustomSize(imageGenFamily)) return;
      const size = `${pixels(width)}x${pixels(height)}`;
      change({ imageGenCustomSize: true, imageGenParams: { ...imageGenParams, size } });
    },

    resetImageGenParams: () =>
      change({ imageGenParams: defaultParamsFor(get().imageGenFamily), imageGenCustomSize: false }),

    setImageGenPrompt(imageGenPrompt) {
      storage.set("imageGenPrompt", imageGenPrompt);
      set({ imageGenPrompt });
    },

    prependImageGenResults: (results) =>
      changeResults([...results, ...get().imageGenResultsMeta].slice(0, MAX_RESULTS)),
    // An unknown id marks nothing, though the list is written again all the same.
    markResultAsset: (resultId) =>
      changeResults(
        get().imageGenResultsMeta.map((result) => (result.id === resultId ? { ...result, assetAdded: true } : result)),
      ),
    clearImageGenResults: () => changeResults([]),
  };
};

/**
 * Fractions are cut off and the least is 1: 1600.9 gives 1600, while 0, -5 and NaN give 1.
 */
const pixels = (length: number): number => Math.max(1, Number.isFinite(length) ? Math.floor(length) : 0);

/**
 * Only these four texts are required; one bad entry does not cost the others.
 */
function isResult(stored: unknown): stored is ImageGenResultMeta {
  if (!isRecord(stored)) return false;
  return ["id", "prompt", "tempRelativePath", "mimeType"].every((name) => typeof stored[name] === "string");
}

import { isRecord } from "@tessary/shared-contracts";
import { storage } from "../storage";
import {
  defaultParamsFor,
  IMAGE_FAMILIES,
  type ImageFamily,
  type ImageGenParams,
  isCustomSize,
  sanitizeParams,
  supportsCustomSize,
} from "./image-families";

const KEY = "imageGenParams";
const DEBOUNCE_MS = 200;

/** The image editor's parameters as they are kept from one start to the next. Version 1 lacks `customSize`. */
export interface KeptParameters {
  version: 2;
  family: ImageFamily;
  params: ImageGenParams;
  /** The author types width and height. */
  customSize: boolean;
}

export function readPersisted(): KeptParameters {
  const stored = storage.get(KEY);
  if (!isRecord(stored) || (stored.version !== 1 && stored.version !== 2) || !stored.family || !stored.params) {
    return { version: 2, family: "gpt-image-2", params: defaultParamsFor("gpt-image-2"), customSize: false };
  }
  const family = isFamily(stored.family) ? stored.family : "fallback";
  const params = sanitizeParams(stored.params, family);
  const customSize =
    stored.version === 2 && typeof stored.customSize === "boolean"
      ? stored.customSize && supportsCustomSize(family)
      : isCustomSize(params.size, family);
  return { version: 2, family, params, customSize };
}

const isFamily = (name: unknown): name is ImageFamily =>
  typeof name === "string" && Object.hasOwn(IMAGE_FAMILIES, name);

/** Writes the last of several changes that follow one another quickly. */
export function createParameterKeeper(): (kept: KeptParameters) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (kept) => {
    clearTimeout(timer);
    timer = setTimeout(() => storage.set(KEY, kept), DEBOUNCE_MS);
  };
}

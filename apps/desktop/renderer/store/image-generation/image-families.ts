import { isRecord } from "@tessary/shared-contracts";

export interface ImageGenParams {
  /** A preset of the family, or width, "x" and height. */
  size: string;
  /** Images in one request. */
  n: number;
  quality?: string;
  background?: string;
  outputFormat?: string;
  outputCompression?: number;
  moderation?: string;
  /** What the provider is to call the author. */
  user?: string;
}

export type ImageFamily = "gpt-image-2" | "gpt-image-1" | "fallback";

/** Parameters that are one of some words. The first word is the default. */
const CHOICES = ["quality", "background", "outputFormat", "moderation"] as const;

interface ImageFamilyRules extends Partial<Record<(typeof CHOICES)[number], readonly string[]>> {
  /** The first one is the default. */
  sizes: readonly [string, ...string[]];
  customSize: boolean;
  outputCompression: boolean;
}

const SHARED_CHOICES = {
  quality: ["auto", "low", "medium", "high"],
  outputFormat: ["png", "jpeg", "webp"],
  moderation: ["auto", "low"],
  outputCompression: true,
} as const;

/** What the image models take. A model that is not known here takes what all do. */
export const IMAGE_FAMILIES: Readonly<Record<ImageFamily, ImageFamilyRules>> = {
  "gpt-image-2": {
    sizes: ["auto", "1024x1024", "1024x1536", "1536x1024", "1280x720", "720x1280", "2048x2048", "4096x4096"],
    customSize: true,
    background: ["auto", "opaque"],
    ...SHARED_CHOICES,
  },
  "gpt-image-1": {
    sizes: ["auto", "1024x1024", "1024x1536", "1536x1024"],
    customSize: false,
    background: ["auto", "transparent", "opaque"],
    ...SHARED_CHOICES,
  },
  fallback: { sizes: ["1024x1024"], customSize: false, outputCompression: false },
};

const N_RANGE = { min: 1, max: 10, initial: 1 };
const COMPRESSION_RANGE = { min: 0, max: 100, initial: 100 };

export function detectImageFamily(model: string | null | undefined): ImageFamily {
  const id = model?.trim().toLowerCase() ?? "";
  return (["gpt-image-2", "gpt-image-1"] as const).find((family) => id.startsWith(family)) ?? "fallback";
}

export const supportsCustomSize = (family: ImageFamily): boolean => IMAGE_FAMILIES[family].customSize;

/** Only these formats lose detail. */
export const isCompressionMeaningful = (format: string | undefined): boolean => format === "jpeg" || format === "webp";

export function parseSizeString(size: unknown): { width: number; height: number } | null {
  const [, width, height] = (typeof size === "string" && /^\s*(\d+)\s*x\s*(\d+)\s*$/i.exec(size)) || [];
  return width && height ? { width: Number(width), height: Number(height) } : null;
}

/** Whether the family takes this size although it offers no such preset. */
export const isCustomSize = (size: unknown, family: ImageFamily): boolean =>
  supportsCustomSize(family) && !isPresetSize(size, family) && parseSizeString(size) !== null;

export const isPresetSize = (size: unknown, family: ImageFamily): boolean =>
  (IMAGE_FAMILIES[family].sizes as readonly unknown[]).includes(size);

export const defaultParamsFor = (family: ImageFamily): ImageGenParams => sanitizeParams({}, family);

/** What the family accepts of some parameters, which may be anything. */
export function sanitizeParams(given: unknown, family: ImageFamily): ImageGenParams {
  const rules = IMAGE_FAMILIES[family];
  const values = isRecord(given) ? given : {};
  const { size, n, outputCompression, user } = values;
  const isSizeAccepted = isPresetSize(size, family) || isCustomSize(size, family);
  const params: ImageGenParams = {
    size: isSizeAccepted ? (size as string) : rules.sizes[0],
    n: wholeWithin(n || undefined, N_RANGE),
  };
  for (const name of CHOICES) {
    const allowed = rules[name];
    if (allowed) params[name] = allowed.find((choice) => choice === values[name]) ?? allowed[0];
  }
  if (rules.outputCompression) params.outputCompression = wholeWithin(outputCompression, COMPRESSION_RANGE);
  if (typeof user === "string") params.user = user;
  return params;
}

function wholeWithin(value: unknown, { min, max, initial }: typeof N_RANGE): number {
  const whole = typeof value === "number" ? Math.floor(value) : Number.NaN;
  return Number.isFinite(whole) ? Math.min(max, Math.max(min, whole)) : initial;
}

/** The parameters as a request for images takes them. */
export function paramsToRequestPayload(params: ImageGenParams, family: ImageFamily): ImageGenParams {
  const { size, n, outputCompression, outputFormat, user } = params;
  const rules = IMAGE_FAMILIES[family];
  const payload: ImageGenParams = { size, n };
  for (const name of CHOICES) if (rules[name] && params[name]) payload[name] = params[name];
  if (rules.outputCompression && outputCompression !== undefined && isCompressionMeaningful(outputFormat)) {
    payload.outputCompression = outputCompression;
  }
  if (user) payload.user = user;
  return payload;
}

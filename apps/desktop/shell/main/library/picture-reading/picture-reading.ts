/*
 * Ties the parts of picture reading together: one preparation step, built on the platform's
 * picture functions, is both handed out and used by the analysis. The probe is bound to the same
 * model resolution, so callers need only name a model.
 */
import type { Pictures } from "@tessary/desktop-host";
import type { ModelRef } from "@tessary/shared-contracts";
import { createVisionImagePreparation } from "./prepare-picture";
import { createVisionAnalysis, type ReadPictureNeeds } from "./read-picture";
import { canaryProbeVision } from "./vision-probe";

export type PictureReading = ReturnType<typeof createPictureReading>;

/** Pictures for models that can see. */
export function createPictureReading(needs: Omit<ReadPictureNeeds, "prepareVisionImage"> & { pictures: Pictures }) {
  const prepareVisionImage = createVisionImagePreparation(needs.pictures);
  return {
    prepareVisionImage,
    runVisionAnalysis: createVisionAnalysis({ ...needs, prepareVisionImage }),
    canaryProbeVision: (ref: ModelRef) => canaryProbeVision(ref, needs.models),
  };
}

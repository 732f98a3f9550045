import type { Pictures } from "../platform";

/** Photographs are often cut short on their way, and show most of what is in them all the same. */
const READ_WHAT_IS_THERE = { failOn: "none" } as const;

/** The pictures of all kinds that models and pages know. */
export function createPictures(copyPicture: Pictures["copyPicture"]): Pictures {
  return {
    async sizeOf(bytes) {
      const { default: sharp } = await import("sharp");
      try {
        const { autoOrient } = await sharp(bytes, READ_WHAT_IS_THERE).metadata();
        return { width: autoOrient.width, height: autoOrient.height };
      } catch {
        return undefined;
      }
    },

    async toPng(bytes, longestEdge) {
      const { default: sharp } = await import("sharp");
      try {
        // The new file does not say which side is up, so its first row has to be the upper one.
        const picture = sharp(bytes, READ_WHAT_IS_THERE).autoOrient();
        if (longestEdge) picture.resize({ width: longestEdge, height: longestEdge, fit: "inside" });
        return await picture.png().toBuffer();
      } catch {
        return undefined;
      }
    },

    copyPicture,
  };
}

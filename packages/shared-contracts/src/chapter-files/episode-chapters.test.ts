import fc from "fast-check";
import { expect, it } from "vitest";
import { episodesByChapter, resolveEpisodeIdForChapter } from "./episode-chapters";

it("finds the same episodes for all chapters at once as for each chapter alone", () => {
  const place = fc.integer({ min: 0, max: 5 });
  const episodes = fc.array(fc.record({ id: fc.constantFrom("e1", "e2", "e3", "e4", "e5"), index: place }));
  const chapters = fc.uniqueArray(fc.record({ id: fc.string(), sort_order: fc.option(place) }), {
    selector: ({ id }) => id,
  });
  fc.assert(
    fc.property(episodes, chapters, (outlines, registered) => {
      const found = episodesByChapter(outlines, registered);
      for (const { id } of registered) {
        expect(found.get(id)?.id).toBe(resolveEpisodeIdForChapter(outlines, registered, id));
      }
    }),
  );
});

/*
 * Checks that reading titles, authors and skin templates comes to an end on pages of about two
 * million characters that repeat one fragment.
 */
import { expect, it } from "vitest";
import { unpackMoeSkinTemplate } from "./online-sources/skin-template";
import { extractPageTitle, pageOrigin } from "./web-pages/page-facts";

it("ends with pages made to hold it up", async () => {
  // Looking for an end from each beginning anew takes minutes here.
  const id = '<template id="MOE_SKIN_TEMPLATE_BODYCONTENT">';
  for (const piece of ["<title>", "<title ", "<meta name='author' ", "<meta content='", " -", "<template>", "<!--"]) {
    const page = piece.repeat(2_000_000 / piece.length);
    expect(await extractPageTitle(`<title>甲${page}`, "")).toBeTruthy();
    expect(await extractPageTitle(`<title>甲${page}</title>`, "")).toMatch(/^甲/);
    expect((await pageOrigin(page)).author).toBeNull();
    // The template with the id is never closed here, so the page must come back unchanged.
    expect(unpackMoeSkinTemplate(id + page)).toBe(id + page);
  }
});

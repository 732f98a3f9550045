// They run within the foreign page. Its own rules for scripts and styles do not hold for them.

export const COUNT_CHANGES = `(() => {
  window.__tessaryMutationCount = 0;
  new MutationObserver(() => { window.__tessaryMutationCount++; })
    .observe(document, { childList: true, subtree: true, attributes: true, characterData: true });
})()`;

export const CHANGE_COUNT = "window.__tessaryMutationCount";

/** The classes are those of the usual wiki programs. */
export const EXPAND_COLLAPSED = `(() => {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(".collapsible-block, .collapsible, .collapsible-block-folded, .collapsible-block-unfolded, "
    + ".collapsible-content { display: block !important; }");
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  for (const details of document.querySelectorAll("details:not([open])")) details.open = true;
})()`;

export const WHOLE_TEXT = `document.body?.textContent ?? ""`;

export const PAGE_HEIGHT = "document.documentElement.scrollHeight";

export const scrollTo = (top: number): string => `window.scrollTo({ top: ${top}, behavior: "instant" })`;

/** Resolves when the window shows what has changed until now. Where nobody looks, nothing is drawn. */
export async function pageDrawn(): Promise<void> {
  if (typeof document === "undefined" || document.hidden) return;
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
}

/**
 * For clicks in rendered Markdown. A link would lead the whole window away: a web page opens outside, everything else
 * does nothing.
 */
export function openClickedLink(
  event: { target: EventTarget | null; preventDefault(): void },
  openExternal: (address: string) => void,
): void {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (!link) return;
  event.preventDefault();
  if (link.protocol === "https:") openExternal(link.href);
}

import type { isOwnPage, OwnPages } from "../own-pages";

/**
 * Takes from the page what would make a browser out of the application's window: tabs, further windows, foreign pages,
 * the browser's own menu. Runs inside the page and uses nothing from outside but its parameters.
 */
export function stayApplication(
  own: OwnPages,
  isOwn: typeof isOwnPage,
  isListening: () => boolean,
  onRefused: (url: string) => void,
): void {
  // Makes the browser ask before it closes the window; the main process answers in the author's place. A page that
  // listens to nobody yet has nothing to lose, and could not agree to its closing either.
  addEventListener("beforeunload", (event) => {
    if (isListening()) event.preventDefault();
  });

  navigation.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event;
    if (destination.sameDocument || downloadRequest !== null || !event.cancelable) return;
    if (isOwn(destination.url, own)) return;
    event.preventDefault();
    onRefused(destination.url);
  });

  window.open = () => null;
  const stopNewWindow = (event: MouseEvent) => {
    const link = event
      .composedPath()
      .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
    if (!link?.href || link.hasAttribute("download")) return;
    const elsewhere = link.target !== "" && link.target !== "_self";
    if (elsewhere || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey) event.preventDefault();
  };
  addEventListener("click", stopNewWindow, true);
  addEventListener("auxclick", stopNewWindow, true);

  /** Hears the event after all of the page's own listeners, so that it can tell whether the page has dealt with it. */
  const hearLast = <Type extends "dragover" | "drop" | "contextmenu">(
    type: Type,
    listener: (event: WindowEventMap[Type]) => void,
  ) => {
    const moveToEnd = () => {
      removeEventListener(type, listener);
      addEventListener(type, listener);
    };
    addEventListener(type, moveToEnd, true);
  };

  // A file dropped where the page expects none would be opened in its place.
  const refuseFiles = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
  };
  hearLast("dragover", refuseFiles);
  hearLast("drop", refuseFiles);

  // The browser's menu stays where text can be copied or pasted; elsewhere it offers to print and to go back.
  hearLast("contextmenu", (event) => {
    const [target] = event.composedPath();
    const takesText =
      target instanceof HTMLInputElement ||
      target instanceof HTMLTextAreaElement ||
      (target instanceof HTMLElement && target.isContentEditable);
    if (!takesText && !String(getSelection())) event.preventDefault();
  });
}

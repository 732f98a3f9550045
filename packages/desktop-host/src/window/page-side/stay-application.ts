import type { isOwnPage, OwnPages } from "../own-pages";

/**
 * Takes from the page what would make a browser out of the application's window: tabs, further windows, foreign pages,
 * the browser's own keys and menu. Runs inside the page and uses nothing from outside but its parameters.
 */
export function stayApplication(own: OwnPages, isOwn: typeof isOwnPage, onRefused: (url: string) => void): void {
  // Makes the browser ask before it closes the window; the main process answers in the author's place.
  addEventListener("beforeunload", (event) => event.preventDefault());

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

  const onMac = navigator.platform.startsWith("Mac");
  const browserKeys = new Set([..."nwtrpfglosuhjdek+-=0123456789", "tab", "f4", "pageup", "pagedown"]);
  const shiftedBrowserKeys = new Set([...browserKeys, ..."ijcqabm", "delete"]);
  const functionKeys = new Set(["f1", "f3", "f5", "f6", "f7", "f10", "f11", "f12"]);
  const belongsToBrowser = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) => {
    const name = key.toLowerCase();
    if (functionKeys.has(name)) return true;
    // On a Mac these move the text cursor by words.
    if (altKey) return !onMac && (name === "arrowleft" || name === "arrowright" || name === "home");
    const command = onMac ? metaKey || (ctrlKey && name === "tab") : ctrlKey;
    return command && (shiftKey ? shiftedBrowserKeys : browserKeys).has(name);
  };
  addEventListener(
    "keydown",
    (event) => {
      if (!belongsToBrowser(event)) return;
      event.preventDefault();
      // Editors pass over a key that somebody has dealt with before them, so to the page it looks untouched.
      let preventedByPage = false;
      Object.defineProperties(event, {
        defaultPrevented: { get: () => preventedByPage },
        preventDefault: {
          value: () => {
            preventedByPage = true;
          },
        },
      });
    },
    true,
  );

  // The wheel zooms while Ctrl is down. Listening all the time would make every scroll wait for the page.
  const stopZoom = (event: WheelEvent) => event.preventDefault();
  const watchWheel = (event: KeyboardEvent) => {
    if (event.ctrlKey) addEventListener("wheel", stopZoom, { capture: true, passive: false });
    else removeEventListener("wheel", stopZoom, true);
  };
  addEventListener("keydown", watchWheel, true);
  addEventListener("keyup", watchWheel, true);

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

/**
 * Takes the keys and the wheel from the browser, which would reload the page, zoom it or open windows of its own. Runs
 * inside the page and inside every frame of it, since only the one with the focus hears a key. Uses nothing from outside.
 */
export function keepBrowserInput(): void {
  const onMac = navigator.platform.startsWith("Mac");
  const browserKeys = new Set([..."nwtrpfglosuhjdek+-=0123456789", "tab", "f4", "pageup", "pagedown"]);
  const shiftedBrowserKeys = new Set([...browserKeys, ..."ijcqabm", "delete"]);
  const functionKeys = new Set(["f1", "f3", "f5", "f6", "f7", "f10", "f11", "f12"]);
  const belongsToBrowser = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) => {
    const name = key.toLowerCase();
    // Keyboards have keys of their own for "reload", "back" and the like.
    if (functionKeys.has(name) || name.startsWith("browser")) return true;
    if (shiftKey && name === "escape") return true; // the browser's task manager
    // On a Mac these move the text cursor by words.
    if (altKey) return !onMac && (name === "arrowleft" || name === "arrowright" || name === "home");
    const command = onMac ? metaKey || (ctrlKey && name === "tab") : ctrlKey;
    return command && (shiftKey ? shiftedBrowserKeys : browserKeys).has(name);
  };
  const keepKey = (event: KeyboardEvent) => {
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
  };

  // The wheel zooms while Ctrl is down, and nobody tells us of a key that was pressed in another window or frame.
  // Listening all the time would make every scroll wait for the page.
  let hasFocus = document.hasFocus();
  const stopZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
    else if (hasFocus) watchWheel(false);
  };
  const watchWheel = (mayZoom: boolean) => {
    if (mayZoom) addEventListener("wheel", stopZoom, { capture: true, passive: false });
    else removeEventListener("wheel", stopZoom, true);
  };
  const hearCtrl = (event: KeyboardEvent) => watchWheel(event.ctrlKey);
  const followFocus = (event: Event) => {
    hasFocus = event.type === "focus";
    if (!hasFocus) watchWheel(true);
  };

  const listen = () => {
    addEventListener("keydown", keepKey, true);
    addEventListener("keydown", hearCtrl, true);
    addEventListener("keyup", hearCtrl, true);
    addEventListener("focus", followFocus);
    addEventListener("blur", followFocus);
    if (!hasFocus) watchWheel(true);
  };
  listen();
  // A frame that is written anew, as for printing, loses its listeners but not who observes it.
  new MutationObserver(listen).observe(document, { childList: true });
}

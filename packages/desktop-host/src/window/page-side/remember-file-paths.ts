/**
 * Gives pages the paths of files without a wait: an event that brings files is held back until the main process has told
 * where they lie, and is then sent again with the same files. Runs inside the page and uses nothing from outside.
 */
export function rememberFilePaths(askPaths: (files: File[]) => Promise<string[]>): (file: File) => string {
  const paths = new WeakMap<File, string>();
  const sentAgain = new WeakSet<Event>();

  const broughtBy = (event: Event): { files: FileList | null; data: DataTransfer | null } => {
    const data = (event as DragEvent).dataTransfer ?? (event as ClipboardEvent).clipboardData ?? null;
    const input = event.composedPath()[0];
    return { data, files: data ? data.files : input instanceof HTMLInputElement ? input.files : null };
  };

  const copyOf = (event: Event, data: DataTransfer, files: File[]): Event => {
    const dataTransfer = new DataTransfer();
    for (const type of data.types) if (type !== "Files") dataTransfer.setData(type, data.getData(type));
    for (const file of files) dataTransfer.items.add(file);
    const same = { bubbles: true, cancelable: true, composed: true };
    if (!(event instanceof DragEvent)) return new ClipboardEvent("paste", { ...same, clipboardData: dataTransfer });
    const { clientX, clientY, ctrlKey, shiftKey, altKey, metaKey } = event;
    return new DragEvent("drop", { ...same, dataTransfer, clientX, clientY, ctrlKey, shiftKey, altKey, metaKey });
  };

  const hold = (event: Event) => {
    if (sentAgain.has(event)) return;
    const { files: list, data } = broughtBy(event);
    const files = [...(list ?? [])];
    // Text copied from an office program brings a picture of itself along. Only the real event can insert that text.
    if (files.every((file) => paths.has(file)) || data?.types.includes("text/html")) return;
    const target = event.composedPath()[0];
    event.stopImmediatePropagation();
    if (event.type === "change") return; // Follows the input event, which is sent again together with it.
    const again = data
      ? [copyOf(event, data, files)]
      : [new Event("input", { bubbles: true, composed: true }), new Event("change", { bubbles: true })];
    if (data) event.preventDefault();
    askPaths(files).then((found) => {
      files.forEach((file, index) => {
        paths.set(file, found[index] ?? "");
      });
      for (const next of again) {
        sentAgain.add(next);
        target?.dispatchEvent(next);
      }
    });
  };

  for (const type of ["drop", "paste", "input", "change"]) addEventListener(type, hold, true);
  return (file) => paths.get(file) ?? "";
}

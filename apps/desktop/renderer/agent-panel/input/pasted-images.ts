/** The pictures of a paste, each once: some programs put the same one there several times. */
export function pastedImages(items: Iterable<DataTransferItem>): File[] {
  const seen = new Set<string>();
  return [...items].flatMap((item) => {
    const file = item.kind === "file" && item.type.startsWith("image/") ? item.getAsFile() : null;
    const identity = file && JSON.stringify([file.name, file.type, file.size]);
    if (!file || !identity || seen.has(identity)) return [];
    seen.add(identity);
    return [file];
  });
}

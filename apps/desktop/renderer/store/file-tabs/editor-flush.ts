const flushes = new Set<() => void>();

/**
 * For editors that hold typed text back for a moment: `flush` hands it to the store. Returns what removes it again.
 * Fields that save on leaving them register too.
 */
export function registerEditorContentFlush(flush: () => void): () => void {
  flushes.add(flush);
  return () => {
    flushes.delete(flush);
  };
}

/** Runs before every question whether something is unsaved, and before every save: no typed text is left out. */
export function flushPendingEditorContent(): void {
  for (const flush of flushes) {
    try {
      flush();
    } catch (error) {
      console.warn("[editor-flush] an editor did not hand over its text:", error);
    }
  }
}

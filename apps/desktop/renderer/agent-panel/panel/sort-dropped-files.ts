/** The same endings as those of the file pickers. */
const INBOX_DOC_RE = /\.(txt|md|markdown|docx|pdf)$/i;
const DROP_IMAGE_RE = /\.(png|jpe?g|webp|gif)$/i;

interface DroppedFiles {
  documents: File[];
  images: File[];
  rejected: File[];
}

/**
 * A file goes into exactly one list, and the order of arrival is kept within it. Only the ending
 * of the name is looked at, in either case: "A.PDF" is a document, a bare "notes" is rejected.
 */
export function sortDroppedFiles(files: Iterable<File>): DroppedFiles {
  const sorted: DroppedFiles = { documents: [], images: [], rejected: [] };
  for (const file of files) {
    const kind = INBOX_DOC_RE.test(file.name) ? "documents" : DROP_IMAGE_RE.test(file.name) ? "images" : "rejected";
    sorted[kind].push(file);
  }
  return sorted;
}

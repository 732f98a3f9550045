import { createChapterAcceptance } from "./chapter-acceptance";
import { createDocumentStore, type DocumentStoreNeeds } from "./document-store";
import { createFieldPatches } from "./field-patches";

export type ProjectDocuments = ReturnType<typeof createProjectDocuments>;

/** Everything that is done with the project documents on disk. */
export function createProjectDocuments(needs: DocumentStoreNeeds) {
  const store = createDocumentStore(needs);
  return { ...store, ...createChapterAcceptance(store), ...createFieldPatches(store) };
}

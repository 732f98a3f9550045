/** Stores a row that belongs to a project. Of a project that is not registered the database only says that a key failed. */
export function storeForProject(projectId: string, store: () => void): void {
  try {
    store();
  } catch (error) {
    const isUnknown = error instanceof Error && "code" in error && error.code === "SQLITE_CONSTRAINT_FOREIGNKEY";
    throw isUnknown ? new Error(`Project is not registered: ${projectId}`, { cause: error }) : error;
  }
}

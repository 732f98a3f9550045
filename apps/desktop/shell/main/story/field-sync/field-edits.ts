import { join } from "node:path";
import {
  applyEdits,
  type CreativeFieldKey,
  createSyncEvent,
  FIELD_TO_KEY,
  type FieldMetadata,
  markStaleFields,
  type ProjectDocument,
  replacesOthers,
  saysTheSame,
  type ValueEdit,
  type WorkflowSyncEvent,
} from "@tessary/shared-contracts";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { keepBeforeLoss } from "../../workspace/local-history/local-history";
import { describeField, withStaleFields } from "../../workspace/project-document/describe-fields";
import { PROJECT_FILE } from "../../workspace/project-document/document-store";
import { bootstrapProjectFromMeta } from "../../workspace/project-document/legacy-meta";
import { nextVersion } from "../../workspace/project-document/new-document";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";

export interface FieldEdit {
  syncEvent: WorkflowSyncEvent;
  /** The fields that may no longer fit the new value. */
  staleFields: CreativeFieldKey[];
}

const UNWRITTEN: FieldMetadata = { version: 0, source: "user", locked: false, dependsOn: [], stale: false };

export type FieldEdits = ReturnType<typeof createFieldEdits>;

/**
 * The one way to write a whole creative field. Callers hold the project's lock. A folder without a project document gets
 * one with the first write; a folder that is gone stays so.
 */
export function createFieldEdits({ loadProject, saveProject }: Pick<ProjectDocuments, "loadProject" | "saveProject">) {
  const open = (projectPath: string, field: CreativeFieldKey) => {
    // The last edit of a project often comes when the author has just moved it to the trash.
    assertProjectFolder(projectPath);
    const document = loadProject(projectPath) ?? bootstrapProjectFromMeta(projectPath);
    return { document, metadata: document.field_metadata?.[field] ?? UNWRITTEN };
  };

  /** Without new data the field leaves the document, as when the author takes its first edit back. */
  function onFieldEdited(
    projectPath: string,
    field: CreativeFieldKey,
    newData: unknown,
    { source = "user", reason = `用户编辑了 ${field}` }: Partial<Pick<WorkflowSyncEvent, "source" | "reason">> = {},
  ): FieldEdit {
    const { document, metadata } = open(projectPath, field);
    if (metadata.locked) throw new Error(`Field ${field} is locked and cannot be edited`);
    const version = metadata.version + 1;
    const staleFields = markStaleFields([], field);
    // The whole document is checked before it is saved.
    const edited = { ...document, [FIELD_TO_KEY[field]]: newData } as ProjectDocument;
    if (newData === undefined) delete edited[FIELD_TO_KEY[field]];
    const described = describeField(edited, field, { ...metadata, version, source, stale: false });
    saveProject(projectPath, nextVersion(withStaleFields(described, staleFields)));
    const syncEvent = createSyncEvent({ source, field, fromVersion: metadata.version, toVersion: version, reason });
    return { syncEvent, staleFields };
  }

  /** By folder and field, what a page that has edited the field knows of it. */
  const knownToPage = new Map<string, unknown>();

  return {
    onFieldEdited,

    /**
     * Makes the author's edits in what is stored by now. Answers the field where others have written it since the author's
     * last edit, or where there was none, with the edits that found no place in it.
     */
    onAuthorEdits(
      projectPath: string,
      field: CreativeFieldKey,
      edits: readonly ValueEdit[],
    ): { stored: unknown; unfit: readonly ValueEdit[] } | undefined {
      const place = `${projectPath}\n${field}`;
      const storedValue = () => open(projectPath, field).document[FIELD_TO_KEY[field]];
      const before = storedValue();
      const isKnown = knownToPage.has(place) && saysTheSame(knownToPage.get(place), before);
      // The author may have written them long ago, as when the disk was full until now.
      if (!isKnown && edits.some((edit) => replacesOthers(edit, before))) {
        keepBeforeLoss(projectPath, join(projectPath, PROJECT_FILE));
      }
      const { value, unfit } = applyEdits(before, edits);
      onFieldEdited(projectPath, field, value);
      const stored = storedValue();
      knownToPage.set(place, stored);
      return isKnown && unfit.length === 0 ? undefined : { stored, unfit };
    },

    /** A locked field refuses edits, and agents pass it over. */
    toggleFieldLock(projectPath: string, field: CreativeFieldKey): void {
      const { document, metadata } = open(projectPath, field);
      saveProject(projectPath, describeField(document, field, { ...metadata, locked: !metadata.locked }));
    },
  };
}

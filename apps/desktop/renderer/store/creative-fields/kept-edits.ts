import {
  type BrimelDesktop,
  type CreativeFieldKey,
  creativeFieldKeys,
  errorMessage,
  parseJson,
  recordOf,
  type ValueEdit,
} from "@tessary/shared-contracts";

/** What the author has planned and the disk did not take, by field. */
export type KeptEdits = Partial<Record<CreativeFieldKey, readonly ValueEdit[]>>;

/** They lie among the texts of unsaved files, under a name that no file of a project has. */
export const KEPT_EDITS_PATH = "/project.yaml.unsaved";

/** One for each stay in a project. */
export function createKeptEdits(desktop: BrimelDesktop, projectPath: string) {
  let kept: string | null = null;
  let writing: Promise<boolean> = Promise.resolve(true);
  return {
    /** Takes the place of what was kept before; without an edit, nothing is kept any more. */
    keep(edits: KeptEdits): void {
      const text = Object.keys(edits).length === 0 ? null : JSON.stringify(edits);
      if (text === kept) return;
      kept = text;
      writing = desktop.keepUnsavedText(projectPath, KEPT_EDITS_PATH, text).then(
        () => true,
        (error) => {
          console.warn("[creativeFields] unsaved edits lie only here:", errorMessage(error));
          kept = null;
          return false;
        },
      );
    },
    /** Whether what was kept last is on a disk. */
    isKept: () => writing,
    /** What an earlier stay has left. */
    async read(): Promise<KeptEdits> {
      const texts = await desktop.listUnsavedTexts(projectPath);
      kept = texts.find(({ path }) => path === KEPT_EDITS_PATH)?.text ?? null;
      const edits = recordOf(kept === null ? undefined : parseJson(kept)) ?? {};
      const known = creativeFieldKeys.filter((field) => Array.isArray(edits[field]));
      return Object.fromEntries(known.map((field) => [field, edits[field]])) as KeptEdits;
    },
  };
}

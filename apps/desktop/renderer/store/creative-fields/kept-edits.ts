import {
  applyEdits,
  type BrimelDesktop,
  type CreativeFieldKey,
  creativeFieldKeys,
  editsBringingBack,
  editsWithFormer,
  errorMessage,
  parseJson,
  recordOf,
  replacesOthers,
  type ValueEdit,
} from "@tessary/shared-contracts";

export interface KeptEdit extends ValueEdit {
  /** Puts back what the author has written in, should others have removed it. */
  bringingBack?: readonly ValueEdit[];
}

/** What the author has planned and the disk did not take, by field. */
export type KeptEdits = Partial<Record<CreativeFieldKey, readonly KeptEdit[]>>;

export const editsToKeep = (before: unknown, after: unknown): KeptEdit[] =>
  editsWithFormer(before, after).map((edit) => {
    const item = edit.path.slice(0, edit.path.findIndex((step) => typeof step !== "string") + 1);
    if (item.length === 0) return edit;
    return { ...edit, bringingBack: editsBringingBack([edit], after, applyEdits(after, [{ path: item }]).value) };
  });

/** `replacing`: edits of passages that others have written anew meanwhile. They are not made. */
export function makeAgain(present: unknown, edits: readonly KeptEdit[]): { value: unknown; replacing: KeptEdit[] } {
  const replacing = edits.filter((edit) => replacesOthers(edit, present));
  const others = edits.filter((edit) => !replacing.includes(edit));
  const { value, unfit } = applyEdits(present, others);
  const bringingBack = (unfit as KeptEdit[]).flatMap((edit) => edit.bringingBack ?? []);
  return { value: applyEdits(value, bringingBack).value, replacing };
}

/** They lie among the texts of unsaved files, under a name that no file of a project has. */
export const KEPT_EDITS_PATH = "/project.yaml.unsaved";

/** One for each stay in a project. */
export function createKeptEdits(desktop: BrimelDesktop, projectPath: string) {
  /** What lies there by now. Undefined: nobody knows. */
  let kept: string | null | undefined;
  /** What an earlier stay has left and nobody has made again yet, as in a field that is locked. */
  let left: KeptEdits = {};
  let reading: Promise<void> | undefined;
  let writing: Promise<boolean> = Promise.resolve(true);

  function readOnce(): Promise<void> {
    reading ??= desktop.listUnsavedTexts(projectPath).then((texts) => {
      kept = texts.find(({ path }) => path === KEPT_EDITS_PATH)?.text ?? null;
      const edits = recordOf(kept === null ? undefined : parseJson(kept)) ?? {};
      const known = creativeFieldKeys.filter((field) => Array.isArray(edits[field]));
      left = Object.fromEntries(known.map((field) => [field, edits[field]])) as KeptEdits;
    });
    return reading;
  }

  async function write(edits: KeptEdits): Promise<boolean> {
    try {
      await readOnce();
      const fields = creativeFieldKeys.filter((field) => left[field] ?? edits[field]);
      const all = fields.map((field) => [field, [...(left[field] ?? []), ...(edits[field] ?? [])]]);
      const text = all.length === 0 ? null : JSON.stringify(Object.fromEntries(all));
      if (text === kept) return true;
      kept = undefined;
      await desktop.keepUnsavedText(projectPath, KEPT_EDITS_PATH, text);
      kept = text;
      return true;
    } catch (error) {
      console.warn("[creativeFields] unsaved edits lie only here:", errorMessage(error));
      return false;
    }
  }

  return {
    /** Takes the place of what this stay has kept before; without an edit, nothing of it is kept any more. */
    keep(edits: KeptEdits): void {
      writing = writing.then(() => write(edits));
    },
    /** Whether what was kept last is on a disk. */
    isKept: () => writing,
    /** What an earlier stay has left. It stays there until it is taken. */
    async read(): Promise<KeptEdits> {
      await readOnce();
      return left;
    },
    take(field: CreativeFieldKey): void {
      const { [field]: _taken, ...others } = left;
      left = others;
    },
  };
}

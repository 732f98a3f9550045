import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join, sep } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { z } from "zod";
import { realResolve } from "../../ground/path-safety/containment";
import { isEarlierWork } from "../../ground/path-safety/project-paths";

const moveSchema = z.object({
  /** From the folder on. */
  path: z.string(),
  /** The name of the file that waits in the workshop; null for a place that becomes empty. */
  fresh: z
    .string()
    .regex(/^[\w-]+$/)
    .nullable(),
  /**
   * The fingerprint of what the file replaces, null where there was none. After a crash it stands back behind anything
   * else; without a fingerprint, behind nothing.
   */
  former: z.string().nullable().optional(),
});
const noteSchema = z.object({
  moves: z.array(moveSchema),
  /** The files by which a repository knows its branch go along. A note never names them itself. */
  withRepositoryFiles: z.boolean(),
});

export type Move = z.infer<typeof moveSchema>;
export type NoteOfIntent = z.infer<typeof noteSchema>;

/**
 * What a change of several files is about to do, for the next start should a crash interrupt it. These notes say which
 * files are replaced, so they lie in the author's home: one that came with somebody else's folder must never be obeyed.
 */
export function createNotesOfIntent(home: string) {
  const fileOf = (id: string) => join(home, ".brimel", "intents", `${id}.json`);
  const remove = (id: string) => rmSync(fileOf(id), { force: true });

  return {
    has: (id: string): boolean => existsSync(fileOf(id)),
    remove,

    write(id: string, folder: string, note: NoteOfIntent): void {
      assertPlaces(folder, note.moves);
      mkdirSync(dirname(fileOf(id)), { recursive: true });
      atomicWriteFileSync(fileOf(id), JSON.stringify(note));
    },

    /** The folder may be another one by now. A note that does not fit it is removed. */
    read(id: string, folder: string): NoteOfIntent {
      const text = readFileSync(fileOf(id), "utf8");
      try {
        const note = noteSchema.parse(JSON.parse(text));
        assertPlaces(folder, note.moves);
        return note;
      } catch (error) {
        remove(id);
        throw error;
      }
    },
  };
}

/** Throws unless all moves stay among the author's files: inside the folder, through no link, in no earlier version. */
function assertPlaces(folder: string, moves: readonly Move[]): void {
  const root = realResolve(folder);
  const withoutLinks = new Set([root]);
  for (const { path } of moves) {
    const place = join(root, path);
    const parent = dirname(place);
    if (!place.startsWith(join(root, sep)) || isEarlierWork(place)) throw new Error(`Not a file of the work: ${path}`);
    if (!withoutLinks.has(parent) && realResolve(parent) !== parent) throw new Error(`A link leads to ${path}`);
    withoutLinks.add(parent);
  }
}

import type { BrimelDesktop, ProjectDocument, StoredProjectMeta } from "@tessary/shared-contracts";

/**
 * Tells whether the project document still is what the window holds: the version of the last load plus the window's own
 * answered writes, and no write of another program. Then nobody else wrote, and another load would bring nothing new.
 */
export interface KnownVersion {
  loadDocument(projectPath: string): Promise<ProjectDocument | null>;
  /** Whether another program has written the document between its last two loads. */
  hasOutsideWrite(): boolean;
  /** The folder has no document: nothing foreign has happened while that stays so. */
  rememberAbsent(projectPath: string): void;
  /** Wraps a save of this window that raises the document's version by one, if `wrote` says so of its answer. */
  ownWrite<Answer>(
    projectPath: string,
    save: () => Promise<Answer>,
    wrote?: (answer: Answer) => boolean,
  ): Promise<Answer>;
  /** Asks the main process whether the document is as the window knows it. */
  holds(projectPath: string): Promise<boolean>;
}

/** The time stamp counts too, because two branches can carry the same number. Milliseconds since the epoch. */
interface Known {
  projectPath: string;
  /** Null: there is no document. */
  version: number | null;
  /** Not every program that writes the document gives it another version. */
  lastOutsideWrite?: string;
  writtenFrom: number;
  writtenUntil: number;
}

/** How far the clocks of window and main process may lie apart. */
const CLOCK_SLACK_MS = 50;

const instances = new WeakMap<BrimelDesktop, KnownVersion>();

/** One for each desktop API, so one for a window. */
export function knownVersionOf(desktop: BrimelDesktop): KnownVersion {
  const existing = instances.get(desktop);
  if (existing) return existing;
  const created = createKnownVersion(desktop);
  instances.set(desktop, created);
  return created;
}

function createKnownVersion(desktop: BrimelDesktop): KnownVersion {
  let known: Known | undefined;
  let lastLoad: { projectPath: string; lastOutsideWrite?: string; hasOutsideWrite?: boolean } | undefined;
  let writesBegun = 0;
  const unanswered = new Set<Promise<unknown>>();

  return {
    async loadDocument(projectPath) {
      const begunBefore = writesBegun;
      const quiet = unanswered.size === 0;
      // Asked first: what is written in between then counts as unknown.
      const lastOutsideWrite = (await desktop.loadProjectMeta(projectPath))?.lastOutsideWrite;
      const document = await desktop.loadProjectDocument(projectPath);
      const hasOutsideWrite = lastLoad?.projectPath === projectPath && lastLoad.lastOutsideWrite !== lastOutsideWrite;
      lastLoad = { projectPath, lastOutsideWrite, hasOutsideWrite };
      // Nobody can say whether a write under way is part of this document already.
      const certain = quiet && begunBefore === writesBegun;
      if (document && certain) {
        const written = Date.parse(document.meta.updated_at);
        const { version } = document.meta;
        known = { projectPath, version, lastOutsideWrite, writtenFrom: written, writtenUntil: written };
      } else {
        known = undefined;
      }
      return document;
    },

    hasOutsideWrite: () => lastLoad?.hasOutsideWrite === true,

    rememberAbsent(projectPath) {
      known = { projectPath, version: null, writtenFrom: 0, writtenUntil: 0 };
    },

    async ownWrite(projectPath, save, wrote = () => true) {
      writesBegun += 1;
      const started = Date.now();
      const answering = save();
      unanswered.add(answering);
      try {
        const answer = await answering;
        if (known?.projectPath === projectPath && wrote(answer)) {
          known =
            known.version === null
              ? undefined
              : {
                  ...known,
                  version: known.version + 1,
                  writtenFrom: Math.max(known.writtenFrom, started - CLOCK_SLACK_MS),
                  writtenUntil: Date.now() + CLOCK_SLACK_MS,
                };
        }
        return answer;
      } catch (error) {
        known = undefined;
        throw error;
      } finally {
        unanswered.delete(answering);
      }
    },

    async holds(projectPath) {
      // An author who goes on typing may write during every question; then it is cheaper to load.
      for (let attempt = 0; attempt < 3; attempt++) {
        while (unanswered.size > 0) await Promise.allSettled(unanswered);
        if (known?.projectPath !== projectPath) return false;
        const begunBefore = writesBegun;
        const meta = await desktop.loadProjectMeta(projectPath);
        if (begunBefore === writesBegun) return known !== undefined && isKnown(known, meta);
      }
      return false;
    },
  };
}

function isKnown(known: Known, meta: StoredProjectMeta | null): boolean {
  const { version, lastOutsideWrite, writtenFrom, writtenUntil } = known;
  if (!meta) return version === null;
  if (meta.lastOutsideWrite !== lastOutsideWrite) return false;
  const written = Date.parse(meta.updated_at);
  return meta.version === version && written >= writtenFrom && written <= writtenUntil;
}

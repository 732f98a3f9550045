import { createWorkQueues } from "../../../ground/work-queues";

export interface PrivateHome {
  homeDir: string;
  /** The bridge session that the folder belongs to. */
  homeOwner?: string;
  /** Changes whenever the session is opened anew. What an earlier process finds in the folder holds no longer. */
  homeToken?: string;
  /** Writes the contents. */
  prepareHome?: (homeDir: string) => Promise<void>;
}

/** The hold of one process on a home folder. */
export interface HomeHold {
  token?: string;
  /** Asks the process to finish, and waits until it has gone. */
  endProcess(): Promise<void>;
}

export class AgyFakeHomeCollisionError extends Error {
  override readonly name = "AgyFakeHomeCollisionError";

  constructor(homeDir: string, owner: string, attempted: string) {
    super(`agy fake home dir collision: ${homeDir} is owned by session ${owner}, refusing ${attempted}`);
  }
}

interface Claim {
  owner?: string;
  holds: Set<HomeHold>;
}

/** Home folders that live as long as a process uses them. */
export function createPrivateHomes(removeDir: (dir: string) => Promise<void>) {
  const claims = new Map<string, Claim>();
  const removals = new Map<string, Promise<void>>();
  const inTurn = createWorkQueues();

  /** Prepares the folder unless a process already lives in it. */
  const take = (home: PrivateHome, hold: HomeHold): Promise<void> =>
    inTurn(home.homeDir, async () => {
      const { homeDir, homeOwner, prepareHome } = home;
      const owner = claims.get(homeDir)?.owner;
      if (owner && homeOwner && owner !== homeOwner) throw new AgyFakeHomeCollisionError(homeDir, owner, homeOwner);

      const outdated = [...(claims.get(homeDir)?.holds ?? [])].filter(({ token }) => token !== hold.token);
      await Promise.all(outdated.map(({ endProcess }) => endProcess()));
      // Written while it is being removed, it would be incomplete.
      for (let removal = removals.get(homeDir); removal; removal = removals.get(homeDir)) await removal;
      if (!claims.has(homeDir)) await prepareHome?.(homeDir);

      const claim = claims.get(homeDir) ?? { holds: new Set() };
      claims.set(homeDir, claim);
      claim.owner = homeOwner ?? claim.owner;
      claim.holds.add(hold);
    });

  function giveBack(homeDir: string, hold: HomeHold): void {
    const claim = claims.get(homeDir);
    if (!claim?.holds.delete(hold) || claim.holds.size > 0) return;
    claims.delete(homeDir);
    // What stays behind is swept at the next start.
    const removal = removeDir(homeDir)
      .catch(() => undefined)
      .finally(() => {
        if (removals.get(homeDir) === removal) removals.delete(homeDir);
      });
    removals.set(homeDir, removal);
  }

  return { take, giveBack };
}

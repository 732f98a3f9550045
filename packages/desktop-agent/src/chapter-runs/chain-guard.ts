import type { ActiveChapterRun } from "../contracts/chapter-chain";
import { normalizeProjectKey } from "../files/project-key";

interface ActiveChain extends ActiveChapterRun {
  /** The session was deleted under its run: nobody is left to end a pause. */
  isOrphaned: boolean;
}

/** A project has one chapter run at a time, whether it runs or is paused. */
const activeChainByProject = new Map<string, ActiveChain>();

/** The project's chapter run, for whoever wants to know before taking the project. */
export function findActiveChain(projectPath: string): ActiveChapterRun | undefined {
  const chain = activeChainByProject.get(normalizeProjectKey(projectPath));
  return chain && { sessionId: chain.sessionId, isRunning: chain.isRunning };
}

export interface ChainGuard {
  /** A paused run keeps the project. */
  runEnded(isPaused: boolean): void;
}

/** Takes the project for a run. Only the session that holds a paused run there may take it again, to go on with it. */
export function takeChainGuard(
  projectPath: string,
  sessionId: string,
  goesOnWithStoredRun: boolean,
): ChainGuard | { heldBy: string } {
  const project = normalizeProjectKey(projectPath);
  const holder = activeChainByProject.get(project);
  if (holder && (holder.isRunning || holder.sessionId !== sessionId || !goesOnWithStoredRun)) {
    return { heldBy: holder.sessionId };
  }
  const chain: ActiveChain = { sessionId, isRunning: true, isOrphaned: false };
  activeChainByProject.set(project, chain);
  return {
    runEnded(isPaused) {
      chain.isRunning = false;
      if (!isPaused || chain.isOrphaned) activeChainByProject.delete(project);
    },
  };
}

export function isChainRunningFor(sessionId: string): boolean {
  return [...activeChainByProject.values()].some((chain) => chain.sessionId === sessionId && chain.isRunning);
}

/** For a session that is about to be deleted, or whose paused run is given up. A run at work keeps its project to its end. */
export function releaseActiveChainGuardForSession(sessionId: string): void {
  for (const [project, chain] of activeChainByProject) {
    if (chain.sessionId !== sessionId) continue;
    if (chain.isRunning) chain.isOrphaned = true;
    else activeChainByProject.delete(project);
  }
}

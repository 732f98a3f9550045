const underWay = new Set<Promise<void>>();
const refused = new Set<string>();

/**
 * For typed text that a request of its own stores: the window waits for the answer before it closes. `name` names what
 * would be lost.
 */
export function awaitBeforeClose(name: string, save: Promise<boolean>): void {
  const end = (isStored: boolean) => {
    underWay.delete(answered);
    if (isStored) refused.delete(name);
    else refused.add(name);
  };
  const answered = save.then(end, () => end(false));
  underWay.add(answered);
}

export const isSaveUnderWay = (): boolean => underWay.size > 0;

/** Names what was refused and not stored since. */
export async function whenSavesAnswered(): Promise<string[]> {
  await Promise.all(underWay);
  return [...refused];
}

/** The author knows of them, and a field that still holds its text sends it again. */
export const forgetRefusedSaves = (): void => refused.clear();

const underWay = new Map<Promise<boolean>, string>();

/** For typed text that a request of its own stores: the window waits for the answer before it closes. */
export function awaitBeforeClose(name: string, save: Promise<boolean>): void {
  underWay.set(save, name);
  const end = () => underWay.delete(save);
  save.then(end, end);
}

export const isSaveUnderWay = (): boolean => underWay.size > 0;

/** Names what was refused. */
export async function whenSavesAnswered(): Promise<string[]> {
  const answers = [...underWay].map(async ([save, name]) => ((await save.catch(() => false)) ? [] : [name]));
  return [...new Set((await Promise.all(answers)).flat())];
}

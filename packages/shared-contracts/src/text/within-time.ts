/** What the work comes to; after `limitMs` what `late` answers or throws. The work itself goes on. */
export async function withinTime<Result>(work: Promise<Result>, limitMs: number, late: () => Result): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, limitMs);
  });
  try {
    return await Promise.race([work, limit.then(late)]);
  } finally {
    clearTimeout(timer);
  }
}

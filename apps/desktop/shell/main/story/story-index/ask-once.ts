/** Asks at the first call, and gives that answer, or throws that error, from then on. */
export function askOnce<Answer>(ask: () => Answer): () => Answer {
  let repeat = (): Answer => {
    try {
      const answer = ask();
      repeat = () => answer;
    } catch (error) {
      repeat = () => {
        throw error;
      };
    }
    return repeat();
  };
  return () => repeat();
}

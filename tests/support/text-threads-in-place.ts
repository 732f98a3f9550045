import type { TextJob } from "../../apps/desktop/shell/main/ground/text-thread/text-job";
import type { TextThreads } from "../../apps/desktop/shell/main/ground/text-thread/text-threads";

/** The jobs of the text threads, done by the test's own process: the program of a thread takes seconds to build. */
export function textThreadsInPlace(): TextThreads {
  async function* answers<Input, Answer>(job: TextJob<Input, Answer>, input: Input): AsyncGenerator<Answer, void> {
    yield* job.answers(input);
  }
  return {
    answers,
    warmUp: () => undefined,
    async run(job, input) {
      for await (const answer of answers(job, input)) return answer;
      throw new Error(`The job "${job.name}" gave no answer`);
    },
  };
}

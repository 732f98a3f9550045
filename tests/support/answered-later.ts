import { setImmediate } from "node:timers/promises";

interface Asked<Args, Reply> {
  args: Args;
  /** Resolves when whoever asked has done with the answer. */
  answer(reply: Reply): Promise<void>;
  fail(message: string): Promise<void>;
}

/** A request whose answers come when the test gives them, in any order. */
export function answeredLater<Args extends unknown[], Reply>() {
  const asked: Asked<Args, Reply>[] = [];
  const request = (...args: Args) =>
    new Promise<Reply>((resolve, reject) => {
      asked.push({
        args,
        answer(reply) {
          resolve(reply);
          return setImmediate();
        },
        fail(message) {
          reject(new Error(message));
          return setImmediate();
        },
      });
    });
  return { request, asked };
}

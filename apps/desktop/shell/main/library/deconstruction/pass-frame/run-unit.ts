import { setImmediate as nextTurn } from "node:timers/promises";
import { contentHashOf } from "../../../ground/content-hash";
import { decideDeconPassReentry } from "../jobs/pass-reentry";
import {
  type Caller,
  type CallFailure,
  type DeconCallResult,
  type DeconQuestion,
  NO_MODEL_CORE,
  runDeconLlmCall,
} from "./budgeted-call";
import { checkDeconRunBoundary, type EnteredPass, stopIfCancelled } from "./open-pass";
import { DeconJobGoneError, PassStopped } from "./pass-result";
import { capDeconUnit, failDeconUnit, writeDeconPassState } from "./unit-states";

/** Of the work between two looks at the window. */
const TURN_MS = 10;

export type DeconUnit = ReturnType<typeof createUnit>;

/** Undefined for a unit whose stored result still holds. `storedHash` is that of the result as it is stored now. */
export async function openUnit(
  pass: EnteredPass,
  unit: string,
  storedHash: () => string | undefined | Promise<string | undefined>,
): Promise<DeconUnit | undefined> {
  const { jobId, form, deps } = pass;
  await letWindowWork(pass);
  checkPassBoundary(pass);
  if (form.announcesUnits) deps.notify({ jobId, status: "running", pass: form.pass, unit });
  const state = deps.records.getDeconPassState(jobId, form.pass, unit);
  const hash = state?.status === "done" ? await storedHash() : undefined;
  if (decideDeconPassReentry(state, hash) === "skip") return undefined;
  return createUnit(pass, unit, state?.status === "running");
}

/** Between pieces of work that may all be done already: thousands of them would keep the window waiting. */
export async function letWindowWork({ pace }: Pick<EnteredPass, "pace">): Promise<void> {
  if (performance.now() - pace.turnBegan <= TURN_MS) return;
  await nextTurn();
  pace.turnBegan = performance.now();
}

/** For a unit whose result is a product. */
export const openProductUnit = (pass: EnteredPass, unit: string): Promise<DeconUnit | undefined> =>
  openUnit(pass, unit, () => productHashOf(pass, unit));

/** The very text that is stored, in the order of its keys. */
export const hashDeconProductOutput = (payload: unknown): string => contentHashOf(JSON.stringify(payload));

function productHashOf({ jobId, form, deps }: EnteredPass, unit: string): string | undefined {
  const product = deps.records.getDeconProduct(jobId, form.pass, unit);
  return product ? hashDeconProductOutput(product.payload) : undefined;
}

/** Ends the pass when its job no longer runs, and takes over what the author has changed of the job. */
export function checkPassBoundary(pass: EnteredPass): void {
  stopIfCancelled(pass.deps);
  const job = pass.deps.records.getDeconJob(pass.jobId);
  const end = checkDeconRunBoundary(job?.status);
  if (end) throw new PassStopped(end);
  if (job) pass.job = job;
}

/** `isRunning`: the unit was begun by an earlier process, which has ended. */
function createUnit(pass: EnteredPass, unit: string, isRunning: boolean) {
  const { jobId, form, deps } = pass;
  const { records } = deps;
  const address = { jobId, pass: form.pass, unit };
  const caller: Caller = { pass, unit, attempts: 0 };
  const replies = deps.keptReplies.ofUnit(jobId, `${form.pass} ${unit}`);
  let isBegun = isRunning;

  /** Marks the unit and the job. The answer is to be thrown. */
  const fail = (message: string): PassStopped => {
    stopIfCancelled(deps);
    failDeconUnit(deps, address, message);
    return new PassStopped({ status: "failed", message });
  };
  const cap = (message: string): PassStopped => {
    stopIfCancelled(deps);
    capDeconUnit(deps, address, message);
    return new PassStopped({ status: "capped", message });
  };
  const endOn = ({ kind, note }: { kind: CallFailure["kind"] | "rejected"; note: string }): PassStopped => {
    if (kind === "budget-capped") return cap(note);
    if (kind !== "length") return fail(note);
    const { status, addition } = form.cutOff ?? { status: "failed", addition: "" };
    return status === "capped" ? cap(`${note}${addition}`) : fail(`${note}${addition}`);
  };

  const store = (outputRef: string, write: () => string | undefined): boolean => {
    stopIfCancelled(deps);
    const isStored = records.transaction(() => {
      // Without its job nobody would ever find or delete the result.
      if (!records.getDeconJob(jobId)) throw new DeconJobGoneError(jobId);
      const outputHash = write();
      if (outputHash !== undefined) writeDeconPassState(deps, address, "done", { outputRef, outputHash });
      return outputHash !== undefined;
    });
    if (isStored) replies.forget();
    return isStored;
  };

  return {
    name: unit,
    pass,
    caller,
    replies,
    fail,
    /** The same where the replies that were kept come to nothing: the next start asks for all of them again. */
    failAnew(message: string): PassStopped {
      replies.forget();
      return fail(message);
    },
    /** Ends the pass as it takes a call that came to nothing. The answer is to be thrown. */
    endOn,

    /** Before work that only makes sense with a model. `ask` looks for itself. */
    requireModel(): void {
      if (!deps.generateText) throw fail(NO_MODEL_CORE);
    },

    /** Marks the unit as "running". */
    begin(): void {
      stopIfCancelled(deps);
      isBegun = true;
      writeDeconPassState(deps, address, "running");
    },

    /** Between parts of a long unit. One that is stopped has not been begun. */
    checkBoundary(): void {
      try {
        checkPassBoundary(pass);
      } catch (error) {
        const isThere = error instanceof PassStopped && records.getDeconJob(jobId) !== null;
        if (isBegun && isThere) writeDeconPassState(deps, address, "pending");
        throw error;
      }
    },

    /** Tells the author with the next call how far the unit is. A single question says nothing. */
    atQuestion(number: number, count: number): void {
      if (count > 1) caller.place = `第 ${number}/${count} 问`;
    },

    call: (question: DeconQuestion): Promise<DeconCallResult> => runDeconLlmCall(caller, question),

    /**
     * Result and state "done" together, or neither. `write` answers the hash of what is stored then, or undefined when the
     * store refused it; the answer is false in that case.
     */
    store,

    storeProduct(payload: unknown): boolean {
      return store(`product:${form.pass}:${unit}`, () => {
        const updatedAt = deps.now().toISOString();
        const isTaken = records.upsertDeconProduct({ jobId, pass: form.pass, unit, payload, updatedAt });
        return isTaken ? productHashOf(pass, unit) : undefined;
      });
    },
  };
}

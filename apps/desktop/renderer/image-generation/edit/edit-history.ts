/** The steps of an edit. */
export interface EditHistory<Step> {
  steps: readonly Step[];
  /** The step that is shown; -1 before there is one. */
  index: number;
}

/** Beside the first one, to which the author can always return. Each holds two pictures. */
const MAX_STEPS = 50;

/** What had been taken back is gone with the next step. */
export function addStep<Step>({ steps, index }: EditHistory<Step>, step: Step): EditHistory<Step> {
  const [first, ...later] = [...steps.slice(0, index + 1), step];
  const kept = first === undefined ? [] : [first, ...later.slice(-MAX_STEPS)];
  return { steps: kept, index: kept.length - 1 };
}

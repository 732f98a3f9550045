import type { DeconCreateReply } from "@tessary/shared-contracts";

type CreatedDecon = Extract<DeconCreateReply, { ok: true }>;

export interface DeconEstimateRow {
  pass: string;
  tokens: number;
  /** Its products are there already, from an earlier job over the same text. */
  inherited: boolean;
}

const FACT_PASSES = ["p1a", "p1b", "p1c"] as const;

/** What each pass will cost, by pass. Inherited ones are not in the estimate; they are listed all the same, for nothing. */
export function deconEstimateRows(
  { byPass }: Pick<CreatedDecon["estimate"], "byPass">,
  inheritedP1: CreatedDecon["inheritedP1"],
): DeconEstimateRow[] {
  const inheritedStems: string[] = FACT_PASSES.filter((pass) => inheritedP1[pass]);
  const isInherited = (pass: string) => inheritedStems.includes(pass.split(":")[0] ?? pass);
  const free = inheritedStems.filter((pass) => !Object.hasOwn(byPass, pass)).map((pass): [string, number] => [pass, 0]);
  return [...Object.entries(byPass), ...free]
    .map(([pass, tokens]) => ({ pass, tokens, inherited: isInherited(pass) }))
    .sort((a, b) => (a.pass < b.pass ? -1 : 1));
}

export function deconEstimateNoteKey(pass: string): string {
  const [stem, rest = ""] = pass.split(":");
  if (stem === "p4") return `decon.wizard.estimateNote.${rest === "style" ? "p4style" : "p4"}`;
  if (stem === "p5") return `decon.wizard.estimateNote.p5${rest.split("_")[0]}`;
  return `decon.wizard.estimateNote.${pass}`;
}

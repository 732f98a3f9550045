import {
  type ChapterHeading,
  type CharacterRange,
  chapterFullLabel,
  chapterShortLabel,
  type DeconCost,
  type DeconJob,
  type DeconJobStatus,
  type ParagraphRange,
  parseDeconMaterialRef,
} from "@tessary/shared-contracts";
import type { RegisteredSource } from "../../materials/material-store";
import { STALE_NOTE } from "../jobs/fingerprints";
import type { DeconRecords } from "../records/deconstruction-records";
import { blocksOverlapping } from "./anchors";
import type { PassDeps } from "./pass-deps";
import { type PassEnd, PassStopped, PipelineCancelledError } from "./pass-result";
import type { BookText } from "./read-book-text";
import { failDeconUnit } from "./unit-states";
import { loadExtractableMaterial } from "./wait-for-chapters";

/** What differs between the passes that all begin and go on in the same way. */
export interface PassForm {
  /** Full id, such as "p4:huoke". */
  pass: string;
  /** A material that is still being taken in is waited for. */
  waitsForChapters?: boolean;
  /** A pass of one unit "all" marks it when it fails before the unit has begun. */
  isOneUnit?: boolean;
  /** The pages hear of each unit. */
  announcesUnits?: boolean;
  /** Ends "材料 … 不存在". */
  missing?: string;
  /** Ends "派生 .md 读取失败（缺失或车道不可解析）——". */
  unreadable: string;
  /** Ends "材料无有效段落（派生 .md 全空白）——". Without it a text without paragraphs is taken. */
  blank?: string;
  /** What follows the note of a reply that was cut off twice, and whether the author can mend it by the budget. */
  cutOff?: { status: "failed" | "capped"; addition: string };
}

export interface EnteredPass {
  jobId: string;
  form: PassForm;
  /** As it was before the present unit. */
  job: DeconJob;
  /** Shared by all calls of the run. */
  ledger: { cost: DeconCost };
  /** When the window last had its turn. */
  pace: { turnBegan: number };
  deps: PassDeps;
}

export interface Book extends Omit<BookText, "chapters"> {
  /** With the chapters that the text shows now. */
  material: RegisteredSource;
  /** "第 12 章" */
  shortLabel(chapterIndex: number): string;
  /** The whole heading. */
  fullLabel(chapterIndex: number): string;
  /** The paragraphs that a chapter, or any range of characters, touches. */
  blocksOverlapping(range: CharacterRange): ParagraphRange;
}

export type OpenedPass = EnteredPass & { book: Book };

/** The usual beginning of a pass. */
export async function openPass(jobId: string, deps: PassDeps, form: PassForm): Promise<OpenedPass> {
  const pass = enterPass(jobId, deps, form);
  return { ...pass, book: await openBook(pass) };
}

/** Lets a pass begin only while its job runs. For passes that look at something else before the text. */
export function enterPass(jobId: string, deps: PassDeps, form: PassForm): EnteredPass {
  stopIfCancelled(deps);
  const gate = loadRunningDeconJob(deps.records, jobId);
  if (!gate.ok) throw new PassStopped(END_OF_STOP[gate.stop](gate.message));
  const { job } = gate;
  return { jobId, form, job, ledger: { cost: job.cost }, pace: { turnBegan: performance.now() }, deps };
}

type GateStop = "not-found" | "paused" | "cancelled" | "stale" | "invalid-status";

const END_OF_STOP: Record<GateStop, (message: string) => PassEnd> = {
  "not-found": () => ({ status: "cancelled" }),
  paused: () => ({ status: "paused" }),
  cancelled: () => ({ status: "cancelled" }),
  stale: (message) => ({ status: "stale", message }),
  "invalid-status": (message) => ({ status: "failed", message }),
};

export function loadRunningDeconJob(
  { getDeconJob }: Pick<DeconRecords, "getDeconJob">,
  jobId: string,
): { ok: true; job: DeconJob } | { ok: false; stop: GateStop; message: string } {
  const job = getDeconJob(jobId);
  if (!job) return { ok: false, stop: "not-found", message: `拆解会话 ${jobId} 不存在（或已删除）` };
  const { status } = job;
  if (status === "running") return { ok: true, job };
  if (status === "paused") return { ok: false, stop: status, message: "会话已暂停——须先 start/resume 再执行 pass" };
  if (status === "cancelled") return { ok: false, stop: status, message: "会话已取消（终态）——重拆走新 job" };
  if (status === "stale") return { ok: false, stop: status, message: STALE_NOTE };
  const message = `会话状态 ${status} 非 running——pass 执行面须先 start/resume（capped 先调预算）`;
  return { ok: false, stop: "invalid-status", message };
}

/** Between two pieces of work. Undefined while the job runs. */
export function checkDeconRunBoundary(status: DeconJobStatus | undefined): PassEnd | undefined {
  if (status === "running") return undefined;
  if (status === undefined) return { status: "cancelled" };
  if (status === "paused" || status === "cancelled") return { status };
  if (status === "stale") return { status, message: STALE_NOTE };
  return { status: "failed", message: `会话状态被外部翻为 ${status}——pass 序列停止` };
}

export function stopIfCancelled({ isCancelled }: Pick<PassDeps, "isCancelled">): void {
  if (isCancelled()) throw new PipelineCancelledError();
}

/** The novel as the job knows it. A text that has changed since makes the job stale. */
export async function openBook(pass: EnteredPass): Promise<Book> {
  const { job, form, deps } = pass;
  const material = await materialOf(pass);
  const text = await deps.readBookText(material);
  stopIfCancelled(deps);
  if (!text) throw failPass(pass, `派生 .md 读取失败（缺失或车道不可解析）——${form.unreadable}`);
  if (text.hash !== job.derivedHash) {
    deps.jobs.transitionDeconJob(job.jobId, "stale");
    throw new PassStopped({ status: "stale", message: STALE_NOTE });
  }
  if (form.blank !== undefined && text.blocks.length === 0) {
    throw failPass(pass, `材料无有效段落（派生 .md 全空白）——${form.blank}`);
  }
  const { chapters, ...shown } = text;
  const headingOf = (index: number): ChapterHeading | undefined => text.headings.get(index);
  return {
    ...shown,
    material: { ...material, chapters },
    shortLabel: (index) => chapterShortLabel(headingOf(index), index),
    fullLabel: (index) => chapterFullLabel(headingOf(index), index),
    blocksOverlapping: (range) => blocksOverlapping(text.blocks, range),
  };
}

async function materialOf(pass: EnteredPass): Promise<RegisteredSource> {
  const { job, form, deps } = pass;
  const { getRegisteredSource } = deps.materials;
  const materialId = parseDeconMaterialRef(job.materialRef)?.materialId ?? "";
  if (form.waitsForChapters) {
    const loaded = await loadExtractableMaterial(materialId, { getRegisteredSource, waitMs: deps.waitMs });
    stopIfCancelled(deps);
    if (!loaded.ok) throw failPass(pass, loaded.message);
    return loaded.material;
  }
  const material = getRegisteredSource(materialId);
  if (!material) throw failPass(pass, `材料 ${job.materialRef} 不存在${form.missing ?? "（或已删除）"}`);
  return material;
}

/** Fails the job outside of any unit. The answer is to be thrown. */
export function failPass({ jobId, form, deps }: EnteredPass, message: string): PassStopped {
  if (form.isOneUnit) failDeconUnit(deps, { jobId, pass: form.pass, unit: "all" }, message);
  else deps.jobs.transitionDeconJob(jobId, "fail", message);
  return new PassStopped({ status: "failed", message });
}

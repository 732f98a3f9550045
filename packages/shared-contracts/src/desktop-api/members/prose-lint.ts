/*
 * Declares the requests that scan a project's prose, classify it and apply fix patches, plus a
 * model probe that needs no project.
 */
import type { LintFixPatch } from "../../prose/lint-report";
import type { LintClassifyResult, LintFixReply, LintScanReply } from "../../prose/lint-requests";
import { request } from "../member-kinds";

/**
 * Applying fixes adds `patches` to this same object.
 */
type InProject = { projectPath: string };

/** Prose lint. */
export const proseLintMembers = {
  lintScanFull: request("lint:scan-full").as<(input: InProject) => LintScanReply>(),
  lintClassify: request("lint:classify").as<(input: InProject) => LintClassifyResult>(),
  lintApplyFix: request("lint:apply-fix").as<(input: InProject & { patches: LintFixPatch[] }) => LintFixReply>(),
  lintModelProbe: request("lint:model-probe").as<() => { available: boolean }>(),
};

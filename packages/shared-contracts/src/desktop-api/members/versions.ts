import type { ChangedFile, CommitRecord } from "../../git-versioning/version-records";
import { request } from "../member-kinds";

/** Versions. */
export const versionsMembers = {
  gitIsRepo: request("git:is-repo").as<(dir: string) => boolean>(),
  gitInit: request("git:init").as<(dir: string) => { initialized: boolean }>(),
  gitLog: request("git:log").as<(dir: string, depth?: number) => CommitRecord[]>(),
  gitCommitDiff: request("git:commit-diff").as<(dir: string, oid: string) => ChangedFile[]>(),
  gitFileAtCommit: request("git:file-at-commit").as<(dir: string, oid: string, filepath: string) => string | null>(),
  gitCreateNode: request("git:create-node").as<(dir: string, message: string, tag?: string) => { oid: string }>(),
  gitListBranches: request("git:list-branches").as<(dir: string) => string[]>(),
  gitCurrentBranch: request("git:current-branch").as<(dir: string) => string>(),
  gitCreateBranch: request("git:create-branch").as<(dir: string, name: string, fromOid: string) => void>(),
  gitCheckoutBranch: request("git:checkout-branch").as<(dir: string, name: string) => void>(),
  gitRestoreVersion:
    request("git:restore-version").as<(dir: string, oid: string, message: string) => { oid: string }>(),
  gitStatusCount: request("git:status-count").as<(dir: string) => number>(),
};

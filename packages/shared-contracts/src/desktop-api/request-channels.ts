/*
 * Derives the published request channel names from the desktop members, once as a type and once as
 * a runtime schema. Both subtract the same list, so one entry there hides a channel from both.
 */
import { z } from "zod";
import type { RequestChannel } from "./desktop-api";
import { desktopMembers } from "./desktop-members";

/** Pages reach these through their members, but their names are not published. */
const unpublished = [
  "project:duplicate",
  "project:rename",
  "project:delete",
  "window:is-maximized",
  "git:restore-version",
  "config:is-key-encryption-available",
  "model:cli-probe-status",
  "model:cli-probe-run",
  "agent:truncate-session",
  "tessary:run-chapter-chain",
  "tessary:resume-chapter-chain",
  "tessary:chapter-derivation-status",
  "tessary:re-extract-chapter",
  "tessary:compile-revision-intent",
] as const satisfies readonly RequestChannel[];

/**
 * Leaves "project:search" in and takes "project:rename" out.
 */
export type IpcRequestChannel = Exclude<RequestChannel, (typeof unpublished)[number]>;

/**
 * The cast widens the tuple, whose `includes` would otherwise refuse an arbitrary string.
 */
const isPublished = (channel: string): channel is IpcRequestChannel =>
  !(unpublished as readonly string[]).includes(channel);

/** The published names of request channels. */
const requestChannels = Object.values(desktopMembers)
  .filter(({ kind }) => kind === "request")
  .map(({ channel }) => channel)
  .filter(isPublished);

/**
 * Push and message channels fail here too.
 */
export const ipcRequestChannelSchema = z.object({ channel: z.enum(requestChannels) });

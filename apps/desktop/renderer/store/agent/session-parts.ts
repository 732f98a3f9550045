/*
 * Bundles the store access, desktop bridge and helpers that the session slice creates once.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import type { GetState, SetState } from "../create-slice";
import type { AgentRequests } from "./agent-requests";
import type { SessionModes } from "./session-modes";
import type { ViewIntent } from "./view-intent";

/** What the actions around a conversation share. */
export interface SessionParts {
  set: SetState;
  get: GetState;
  desktop: BrimelDesktop;
  requests: AgentRequests;
  modes: SessionModes;
  /**
   * Shared, so that a claim by one action can disturb another that observes.
   */
  viewIntent: ViewIntent;
}

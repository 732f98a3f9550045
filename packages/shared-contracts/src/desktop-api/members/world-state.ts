import { push, request } from "../member-kinds";
import { WORLD_CHANGED_CHANNEL } from "../push-channels";

/** World state. */
export const worldStateMembers = {
  worldOverview: request("world:overview").as<(input: unknown) => unknown>(),
  worldSliceDetail: request("world:slice-detail").as<(input: unknown) => unknown>(),
  worldSubjectDetail: request("world:subject-detail").as<(input: unknown) => unknown>(),
  onWorldChanged: push(WORLD_CHANGED_CHANNEL).as<unknown>(),
};

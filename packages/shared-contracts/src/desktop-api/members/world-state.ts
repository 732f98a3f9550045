import type {
  WorldChangedEvent,
  WorldOverview,
  WorldOverviewRequest,
  WorldSliceDetail,
  WorldSliceDetailRequest,
  WorldSubjectDetail,
  WorldSubjectDetailRequest,
} from "../../world-state/world-overview";
import { push, request } from "../member-kinds";
import { WORLD_CHANGED_CHANNEL } from "../push-channels";

/** World state. */
export const worldStateMembers = {
  worldOverview: request("world:overview").as<(input: WorldOverviewRequest) => WorldOverview>(),
  worldSliceDetail: request("world:slice-detail").as<(input: WorldSliceDetailRequest) => WorldSliceDetail>(),
  worldSubjectDetail: request("world:subject-detail").as<(input: WorldSubjectDetailRequest) => WorldSubjectDetail>(),
  onWorldChanged: push(WORLD_CHANGED_CHANNEL).as<WorldChangedEvent>(),
};

import type { StorySyncAnswer, StorySyncRequest } from "../../story-sync/story-sync-request";
import { request } from "../member-kinds";

/** Story sync. */
export const storySyncMembers = {
  runStorySync: request("storySync:run").as<(payload: StorySyncRequest) => StorySyncAnswer>(),
};

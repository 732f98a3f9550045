import { request } from "../member-kinds";

/** The author profile. */
export const authorProfileMembers = {
  applyAuthorProfileNote: request("author-profile:apply").as<(input: unknown) => unknown>(),
};

import type { AppliedAuthorProfileNote, ApplyAuthorProfileNoteInput } from "../../agent/author-profile-note";
import { request } from "../member-kinds";

/** The author profile. */
export const authorProfileMembers = {
  applyAuthorProfileNote:
    request("author-profile:apply").as<(input: ApplyAuthorProfileNoteInput) => AppliedAuthorProfileNote>(),
};

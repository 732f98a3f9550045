/*
 * Gives the world queries plain arguments. The desktop's method is looked up at the call, and
 * being async, a throw from `required` arrives as a rejection.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { required } from "../desktop-requests";

export const worldRequests = (desktop: BrimelDesktop) => ({
  fetchWorldOverview: async (projectId: string) => required(desktop.worldOverview)({ projectId }),
  fetchWorldSliceDetail: async (projectId: string, t: number) => required(desktop.worldSliceDetail)({ projectId, t }),
  fetchWorldSubjectDetail: async (projectId: string, subjectId: string) =>
    required(desktop.worldSubjectDetail)({ projectId, subjectId }),
});

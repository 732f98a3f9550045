import type { BrimelDesktop } from "@tessary/shared-contracts";
import type { AppState } from "./app-store";

/** Lays a change over the state. A function that gives back the state it was given changes nothing. */
export type SetState = (change: Partial<AppState> | ((state: AppState) => Partial<AppState>)) => void;
export type GetState = () => AppState;

/**
 * One subject's fields and actions. Runs once, when the store is built: `get` answers only inside actions.
 *
 *     export interface OutlineViewSlice {
 *       outlineZoom: number;
 *       setOutlineZoom(zoom: number): void;
 *     }
 *
 *     export const createOutlineViewSlice: CreateSlice<OutlineViewSlice> = (set) => {
 *       registerProjectReset(() => set({ outlineZoom: 1 }));
 *       return { outlineZoom: 1, setOutlineZoom: (outlineZoom) => set({ outlineZoom }) };
 *     };
 */
export type CreateSlice<Slice> = (set: SetState, get: GetState, desktop: BrimelDesktop) => Slice;

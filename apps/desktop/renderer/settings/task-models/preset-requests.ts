/*
 * Wraps the desktop's preset calls in `answerOrNull`, each as a function so that the call runs
 * inside the wrapper. Where the desktop lacks a method, `?.` yields undefined instead of throwing.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { answerOrNull } from "../../store/desktop-requests";

export const listTaskPresets = (desktop: BrimelDesktop) => answerOrNull(() => desktop.listTaskPresets?.());

export const saveTaskPreset = (desktop: BrimelDesktop, name: string) =>
  answerOrNull(() => desktop.saveTaskPreset?.({ name }));

export const applyTaskPreset = (desktop: BrimelDesktop, name: string) =>
  answerOrNull(() => desktop.applyTaskPreset?.({ name }));

export const deleteTaskPreset = (desktop: BrimelDesktop, name: string) =>
  answerOrNull(() => desktop.deleteTaskPreset?.({ name }));

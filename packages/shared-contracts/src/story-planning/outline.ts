import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

/** One phase is one volume. Episodes name it by its id. */
export const outlinePhaseSchema = z.object({
  id: nonEmptyText,
  title: nonEmptyText,
  goal: z.string().optional(),
  antagonist: z.string().optional(),
  climax: z.string().optional(),
  hook: z.string().optional(),
  estimated_chapters: countFromZero.optional(),
});
export type OutlinePhase = z.infer<typeof outlinePhaseSchema>;

/** The anchor roles of scenes; an ordinary scene is no turning point. */
export const majorTurningPointTypeSchema = z.enum(["core-anchor", "secondary-anchor", "fork-point"]);
export type MajorTurningPointType = z.infer<typeof majorTurningPointTypeSchema>;

export const majorTurningPointSchema = z.object({
  type: majorTurningPointTypeSchema,
  label: nonEmptyText,
  description: z.string().optional(),
});
export type MajorTurningPoint = z.infer<typeof majorTurningPointSchema>;

export const outlineV2Schema = z.object({
  story_type: z.string().optional(),
  writing_style: z.string().optional(),
  /** The protagonist's goal, which is the story's dramatic question. */
  main_goal: z.string().optional(),
  phases: z.array(outlinePhaseSchema).default([]),
  /** Who wants what, who opposes it, what is at stake. */
  central_conflict: z.string().optional(),
  major_turning_points: z.array(majorTurningPointSchema).default([]),
  ending_direction: z.string().optional(),
  constraints: z.array(z.string()).default([]),
  characters: z.string().optional(),
  /** Working notes only. The structured arcs are the growth curves. */
  arc_design_notes: z.string().optional(),
  /** Working notes only. The structured curve is the pacing curve. */
  pacing_design_notes: z.string().optional(),
});
export type OutlineV2 = z.infer<typeof outlineV2Schema>;

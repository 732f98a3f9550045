import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { craftTermIdSchema } from "../identifiers";
import { type CraftCardCategory, craftCardCategorySchema } from "./card-categories";

/** In use, proposed and awaiting the author, or folded into another term. */
export const CRAFT_TERM_STATUSES = ["active", "pending", "merged"] as const;
export const craftTermStatusSchema = z.enum(CRAFT_TERM_STATUSES);
export type CraftTermStatus = z.infer<typeof craftTermStatusSchema>;

/** The name of a technique within a category. */
export const craftTermSchema = z.object({
  termId: craftTermIdSchema,
  category: craftCardCategorySchema,
  name: nonEmptyText,
  status: craftTermStatusSchema,
  /** The term that took a merged one over. It may have been merged in turn. */
  mergedInto: craftTermIdSchema.nullable(),
  note: z.string().nullable(),
});
export type CraftTerm = z.infer<typeof craftTermSchema>;

/** Active from the first use of the vocabulary on. */
export const CRAFT_TERM_SEEDS: readonly { readonly name: string; readonly category: CraftCardCategory }[] = [
  { name: "同类场景变奏", category: "jiegoudafa" },
  { name: "固定调度模式", category: "jiegoudafa" },
  { name: "人物对照组", category: "renshe" },
  { name: "角色声纹", category: "renshe" },
  { name: "节奏调剂子型", category: "qidaigan" },
];

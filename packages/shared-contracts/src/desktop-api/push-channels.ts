/** World data has been stored. */
export const WORLD_CHANGED_CHANNEL = "world:changed";
/** The materials library changed. */
export const MATERIAL_CHANGED_CHANNEL = "material:changed";
/** A distillation of craft cards entered another phase or ended. */
export const CRAFT_DISTILL_PROGRESS_CHANNEL = "craft:distill-progress";
/** The deconstruction of a book moved on. */
export const DECON_PROGRESS_CHANNEL = "decon:progress";

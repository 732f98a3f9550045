import { z } from "zod";
import { docParserConfigSchema } from "./document-parser";
import { researchNetConfigSchema } from "./research-network";
import { searchConfigSchema } from "./research-search";

/** The page never sees a stored key: null removes it, a missing or blank text keeps it, any other text replaces it. */
export const researchConfigSaveKeySchema = z.string().nullable();
export type ResearchConfigSaveKey = z.infer<typeof researchConfigSaveKeySchema>;

export const researchConfigSaveSchema = z.object({
  net: researchNetConfigSchema,
  search: searchConfigSchema.extend({
    searxngLocalhostProbe: z.boolean(),
    tavilyApiKey: researchConfigSaveKeySchema.optional(),
    bochaApiKey: researchConfigSaveKeySchema.optional(),
    anysearchApiKey: researchConfigSaveKeySchema.optional(),
  }),
  docParser: docParserConfigSchema,
});
export type ResearchConfigSave = z.infer<typeof researchConfigSaveSchema>;

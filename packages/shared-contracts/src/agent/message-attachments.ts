import { z } from "zod";
import { selectionAnchorSchema } from "../setting-documents/selection-anchor";

/** What the author pinned to a message. */
export const messageAttachmentSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("selection"),
    id: z.string(),
    label: z.string(),
    text: z.string(),
    sourceType: z.enum(["chapter", "file"]),
    chapterId: z.string().optional(),
    filePath: z.string().optional(),
    anchor: selectionAnchorSchema,
  }),
  z.object({ type: z.literal("chapter"), id: z.string(), label: z.string() }),
  z.object({
    type: z.literal("file"),
    /** Relative to the project folder; "pattern:" and a value names a structure pattern instead. */
    id: z.string(),
    label: z.string(),
    preview: z.string().optional(),
    description: z.string().optional(),
    /** Times in epoch milliseconds. */
    describedAt: z.number().optional(),
    fileMtime: z.number().optional(),
  }),
  z.object({ type: z.literal("image"), id: z.string(), label: z.string(), path: z.string(), b64hash: z.string() }),
]);
export type MessageAttachment = z.infer<typeof messageAttachmentSchema>;

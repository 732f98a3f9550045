/** In the order in which the author chooses among them. How each is made stands in `manuscript-worker.ts`. */
export const EXPORT_FORMATS = ["md", "txt", "docx", "pdf"] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

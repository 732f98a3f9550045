/*
 * Names an exported file and hands a blob to the browser as a download.
 */
import { sanitizeDiskName } from "@tessary/shared-contracts";

/** The date is that of UTC. */
export function exportFilename(projectName: string | undefined, format: string): string {
  // The second fallback catches a name of which nothing but blanks is left.
  const name = sanitizeDiskName((projectName || "export").trim()).trim() || "export";
  return `${name}-${new Date().toISOString().slice(0, 10)}.${format}`;
}

export function downloadBlob(blob: Blob, filename: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(blob);
  link.download = filename;
  link.click();
  URL.revokeObjectURL(link.href);
}

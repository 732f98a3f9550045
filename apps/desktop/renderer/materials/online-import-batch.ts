/*
 * Recognises web addresses and imports a list of them in order, reporting progress as updates to a
 * list of rows. Each address first joins as a pending row, which is replaced once its import has
 * settled. The rows belong to the caller, who applies the updater functions handed to change.
 */
import { errorMessage, type OnlineImportReply } from "@tessary/shared-contracts";

type Imported = Extract<OnlineImportReply, { ok: true }>;
type NotImported = Extract<OnlineImportReply, { ok: false }>;

export type ImportedPage = { url: string } & (
  | { status: "pending" }
  | ({ status: "ok" } & Pick<Imported, "outcome" | "name" | "truncated">)
  | ({ status: "failed" } & Pick<NotImported, "error" | "message">)
);

/** The address that was pasted, if it is one of the web. */
export function normalizeUrlInput(pasted: string): string | null {
  const address = pasted.trim();
  return /^https?:\/\//i.test(address) ? address : null;
}

/** Imports one page after the other, whatever becomes of each. */
export async function importPages(
  urls: readonly string[],
  importPage: (url: string) => Promise<OnlineImportReply>,
  change: (next: (pages: ImportedPage[]) => ImportedPage[]) => void,
): Promise<void> {
  for (const url of urls) {
    change((pages) => [...pages, { url, status: "pending" }]);
    const settled = await settle(url, importPage);
    change((pages) => settleRow(pages, settled));
  }
}

async function settle(url: string, importPage: (url: string) => Promise<OnlineImportReply>): Promise<ImportedPage> {
  try {
    const reply = await importPage(url);
    if (!reply.ok) return { url, status: "failed", error: reply.error, message: reply.message };
    const { outcome, name, truncated } = reply;
    return { url, status: "ok", outcome, name, truncated };
  } catch (error) {
    // A rejected request becomes a failed row like a refused one, so the loop in importPages goes
    // on to the next address.
    return { url, status: "failed", error: "ingest-failed", message: errorMessage(error) };
  }
}

/** An address that was imported before keeps its earlier answer. */
function settleRow(pages: ImportedPage[], settled: ImportedPage): ImportedPage[] {
  // With a settled, b failed and a pending again, this finds place 2 and not 0.
  const place = pages.findLastIndex(({ url, status }) => url === settled.url && status === "pending");
  // The check is needed because with(-1, ...) would replace the last row. Since with returns a
  // copy, React sees a new list.
  return place < 0 ? pages : pages.with(place, settled);
}

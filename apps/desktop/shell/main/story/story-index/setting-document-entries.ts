/*
 * Turns the markdown texts of a project's settings folder into search entries and links each one
 * to the cards named in its front matter. A document is read, compared with the stored hash, given
 * a summary and resolved card ids, and then handed to the writer with two texts to embed. A full
 * run lists the documents and gives runIndex this same path for each of them. Runs work with the
 * settingId, while the database holds it behind a project prefix. Full runs queue by folder;
 * single writes and deletes do not.
 */
import { resolve } from "node:path";
import type { ResolvedModel } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import { settingEntryId } from "../../ground/database/entry-ids";
import type { Logger } from "../../ground/logging/process-logger";
import { createWorkQueues } from "../../ground/work-queues";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { askOnce } from "./ask-once";
import { buildIdentityText, resolveDocSummary } from "./document-summary";
import type { EmbeddingWarnings } from "./embed-texts";
import { CARD_EMBEDDING, type ReindexOptions } from "./embedding-calls";
import { type IndexRunResult, NOTHING_INDEXED, runIndex } from "./index-run";
import type { LoadProject } from "./project-snapshot";
import { findRenewableProject } from "./renewable-projects";
import { type ListedSettingDocument, listSettingMdFiles, readSettingDocument } from "./setting-document";
import {
  buildCardLookup,
  type CardLookup,
  deleteSettingLinks,
  replaceSettingLinks,
  resolveSettingLinks,
} from "./setting-links";
import type { EntryVectorTable } from "./vector-table";
import type { EntryWriter } from "./write-entry";

const SETTING_MD_SOURCE_KIND = "setting_md";

const WARNINGS: EmbeddingWarnings = {
  otherModel: "setting_md reindex: model mismatch (prevailing vs resolved) - FTS-only; run rebuild to migrate",
  refusedVector: (kind) => `setting_md reindex: ${kind} embedding dim mismatch - FTS-only`,
  failedCall: "setting_md reindex: embed failed - FTS-only",
};
const UNREGISTERED = "setting_md reindex: project not registered - skipping (no registry projectId)";

interface SettingReindexOptions extends ReindexOptions {
  /** The project's cards by name, when the caller goes through many documents. */
  loadCards?: () => Promise<CardLookup>;
}

export interface SettingDocumentEntriesNeeds {
  writer: EntryWriter;
  vectorTable: Pick<EntryVectorTable, "fitToModel">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  loadProject: LoadProject;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  resolveSummaryModel: () => Promise<ResolvedModel | undefined>;
  log: Logger;
}

export type SettingDocumentEntries = ReturnType<typeof createSettingDocumentEntries>;

/** Makes the texts about the world of the story searchable, and ties them to the cards that they name. */
export function createSettingDocumentEntries(needs: SettingDocumentEntriesNeeds) {
  const { writer, vectorTable, projectRepository, loadProject, resolveEmbeddingModel, resolveSummaryModel, log } =
    needs;
  const inflightReindexes = createWorkQueues();

  const loadCardLookup = async (projectDir: string): Promise<CardLookup> => {
    try {
      // A null document gives an empty lookup, just as a failed load does below. The text can then
      // still be indexed, with each linked name logged as unresolved.
      return buildCardLookup((await loadProject(projectDir))?.asset_cards ?? []);
    } catch (err) {
      log.warn(
        { projectDir, err },
        "setting_md reindex: cannot load project.yaml for linked_entities resolution - links left unresolved",
      );
      return new Map();
    }
  };

  /** Answers false when there was nothing to write. Throws when the file cannot be read. */
  const reindexSettingMd = async (
    projectDir: string,
    filePath: string,
    options: SettingReindexOptions = {},
  ): Promise<boolean> => {
    // A single call loads the cards for itself; a full run passes in a loader that its documents
    // share.
    const { force, resolveModel, loadCards = () => loadCardLookup(projectDir) } = options;
    const projectId = findRenewableProject(projectRepository, projectDir)?.projectId;
    if (projectId === undefined) {
      log.warn({ projectDir }, UNREGISTERED);
      return false;
    }
    const { settingId, type, name, summary: curated, linkedEntities, body } = await readSettingDocument(filePath);
    if (settingId === "") {
      log.warn({ filePath }, "setting_md reindex: doc derives to an empty settingId - skipping (no stable PK suffix)");
      return false;
    }

    const entryId = settingEntryId(projectId, settingId);
    const logFields = { projectId, entryId };
    // Entry ids are unique across kinds, so a row of another kind under this id is left alone. The
    // same row later supplies the old hash and is offered to the summary step.
    const stored = writer.readStoredEntry(projectId, entryId);
    if (stored && stored.sourceKind !== SETTING_MD_SOURCE_KIND) {
      log.warn(
        { ...logFields, sourceKind: stored.sourceKind },
        "setting_md reindex: entry_id collides with a non-setting_md row - skipping to avoid clobbering",
      );
      return false;
    }
    // The name is left out because it comes from the body's title or else the settingId, and both
    // are hashed. Of the summaries only the author's own counts, so text written by a model does
    // not make a document look changed.
    const hash = hashOf({ id: settingId, type, body, summary: curated ?? null, linked_entities: linkedEntities });
    // Has to come before the summary and the card lookup, so that an unchanged document costs
    // neither a model call nor a project load. Force skips the comparison.
    if (!force && stored?.contentHash === hash) return false;

    // The stored row goes along so that a summary can be carried over when only something else,
    // such as the type, has changed.
    const summary = await resolveDocSummary({
      curated,
      body,
      stored,
      resolveModel: resolveSummaryModel,
      logLabel: "setting_md reindex",
      log,
    });
    // Without linked names the project is not loaded at all, and the result is an empty list of
    // card ids.
    const cards = linkedEntities.length > 0 ? await loadCards() : new Map();
    const cardIds = resolveSettingLinks(linkedEntities, cards, (item) =>
      log.warn(
        { ...logFields, item },
        "setting_md reindex: linked_entities entry unresolved (not a card id/name/alias) - skipped",
      ),
    );
    return writer.writeIndexEntry(
      {
        projectId,
        id: entryId,
        sourceKind: SETTING_MD_SOURCE_KIND,
        type,
        name,
        bodyText: body,
        summary,
        hash,
        vectorTexts: [
          { kind: "body", text: body },
          { kind: "identity", text: buildIdentityText(name, type, summary.text) },
        ],
      },
      {
        calls: CARD_EMBEDDING,
        warnings: WARNINGS,
        logFields,
        force,
        resolveModel,
        // Runs on the writer's own database handle and replaces the whole set: a document that was
        // linked to c1 and c2 and now names only c2 keeps just that link. An empty list removes
        // them all.
        alongside: (db) => replaceSettingLinks(db, projectId, entryId, cardIds),
      },
    );
  };

  // Takes the settingId, not the entry id, and removes the links that start at the document along
  // with its entry.
  const reindexSettingMdDelete = (projectId: string, settingId: string): void => {
    const entryId = settingEntryId(projectId, settingId);
    writer.deleteIndexEntry(projectId, entryId, (db) => deleteSettingLinks(db, projectId, entryId));
  };

  const runReindexAllSettingMd = async (
    projectDir: string,
    { force, resolveModel = resolveEmbeddingModel }: SettingReindexOptions,
  ): Promise<IndexRunResult> => {
    const projectId = findRenewableProject(projectRepository, projectDir)?.projectId;
    if (projectId === undefined) {
      log.warn({ projectDir }, UNREGISTERED);
      return NOTHING_INDEXED;
    }
    const documents = await listSettingMdFiles(projectDir, log);
    // One object for the whole run, so prepare and the writes share the resolver, and the
    // documents share one card lookup. That lookup is first asked for by a document that names
    // cards.
    const options = {
      force,
      resolveModel: askOnce(resolveModel),
      loadCards: askOnce(() => loadCardLookup(projectDir)),
    };
    // Stored ids look like 00001:林风. The prefix is 6 characters long there, so cutting it off
    // leaves 林风, the form in which the items below are identified.
    const idPrefix = settingEntryId(projectId, "");
    return runIndex({
      folder: projectDir,
      items: documents.map(({ settingId, filePath }) => ({
        id: settingId,
        // The listing kept only id and path, so the file is read again here and its current text
        // is what gets indexed.
        write: () => reindexSettingMd(projectDir, filePath, options),
      })),
      // Must yield plain settingIds like the items; with the prefix left on, no stored document
      // would match a listed one.
      listIndexed: () =>
        writer.listStoredIds(projectId, SETTING_MD_SOURCE_KIND).map((entryId) => entryId.slice(idPrefix.length)),
      removeOrphan: (settingId) => reindexSettingMdDelete(projectId, settingId),
      async prepare() {
        const model = force && documents.length > 0 ? options.resolveModel() : undefined;
        if (!model) return;
        // One body is enough for the probe, unlike the card run, which passes all of its texts.
        // The catch covers fitToModel only, since the body is awaited before that call is made.
        await vectorTable
          .fitToModel(model, [await firstFilledBody(documents)], CARD_EMBEDDING)
          .catch((err) => log.warn({ projectId, err }, "setting_md reindex: dim probe failed - entry_vec left as-is"));
      },
      warnings: {
        unlisted: "setting_md reindex: cannot enumerate indexed docs - skipping orphan cleanup",
        orphanStays: "setting_md reindex: orphan delete failed - continuing",
        itemFailed: "setting_md reindex: per-doc reindex failed - continuing",
      },
      logFields: (settingId) => ({ projectDir, projectId, settingId }),
      log,
    });
  };

  return {
    reindexSettingMd,
    reindexSettingMdDelete,
    listSettingMdFiles: (projectDir: string) => listSettingMdFiles(projectDir, log),

    /** Runs of one project follow each other, each with its own result. */
    reindexAllSettingMd(projectDir: string, options: SettingReindexOptions = {}): Promise<IndexRunResult> {
      const folder = resolve(projectDir);
      // These queues are separate from those of the card index, so a card run of the same folder
      // is not waited for.
      return inflightReindexes(folder, () => runReindexAllSettingMd(folder, options));
    },
  };
}

/**
 * Reads files in listed order and stops at the first with visible text: for bodies "", " " and "甲"
 * it reads three and returns "甲". When all are blank the answer is an empty string.
 */
async function firstFilledBody(documents: readonly ListedSettingDocument[]): Promise<string> {
  for (const { filePath } of documents) {
    const body = await readSettingBody(filePath);
    if (body.trim() !== "") return body;
  }
  return "";
}

async function readSettingBody(filePath: string): Promise<string> {
  try {
    return (await readSettingDocument(filePath)).body;
  } catch {
    // An unreadable file counts as blank so that the search moves on to the next one. A throw here
    // would escape the catch in prepare.
    return "";
  }
}

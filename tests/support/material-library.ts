import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { MaterialChangedEvent, ResolvedModel, ToolEvent } from "@tessary/shared-contracts";
import type { TextThreads } from "../../apps/desktop/shell/main/ground/text-thread/text-threads";
import type { CraftNeeds } from "../../apps/desktop/shell/main/library/craft/craft";
import { createForgetMaterial } from "../../apps/desktop/shell/main/library/deconstruction/forget-material";
import { createKeptReplies } from "../../apps/desktop/shell/main/library/deconstruction/pass-frame/kept-replies";
import { createDeconRecords } from "../../apps/desktop/shell/main/library/deconstruction/records/deconstruction-records";
import { createDocumentReading } from "../../apps/desktop/shell/main/library/document-reading/parse-document";
import { createMaterials, type Materials } from "../../apps/desktop/shell/main/library/materials/materials";
import { createProjectRepository } from "../../apps/desktop/shell/main/workspace/project-registry/project-repository";
import { openCraftLibrary } from "./craft-library";
import { createRecordedLog } from "./recorded-log";

export type MaterialLibrary = ReturnType<typeof openMaterialLibrary>;

/** Three chapters of one passage each. */
export const SHORT_NOVEL = "第一章 风起\n雨下了一夜。\n第二章 云涌\n街上没有人。\n第三章 灯火\n他推开门。\n";

/** Reference materials in real folders and a real database, beside the craft cards that they teach. */
export function openMaterialLibrary(textThreads: TextThreads, dataHome?: string) {
  // `materials` is declared further down and itself needs the craft library, so it is looked up
  // when this is called. A call before `createMaterials` has returned would throw.
  const renewMaterials: CraftNeeds["renewMaterials"] = (resolveModel) =>
    materials.materialIndexer.renewSharedMaterials(resolveModel);
  const craft = openCraftLibrary(dataHome, renewMaterials, textThreads);
  const { home, database, cards, distillLedgers, provider } = craft;
  const { log, entries: logged } = createRecordedLog();
  const events: MaterialChangedEvent[] = [];
  const told: ToolEvent[] = [];
  const readings: string[] = [];
  const heavy = new Map<string, Promise<void>>();
  const { parseDocumentToMarkdown } = createDocumentReading({
    parserSettings: { readDocParserConfig: () => ({}) },
    // A document that needed a remote parser would fail here instead of reaching the network.
    netFetch: () => Promise.reject(new Error("no network here")),
    textThreads,
    log,
  });
  const projectRepository = createProjectRepository(database);
  const toolEvents = { notifyUI: (event: ToolEvent) => void told.push(event) };
  const materials: Materials = createMaterials({
    home,
    database,
    projectRepository,
    cards,
    distillLedgers,
    textThreads,
    toolEvents,
    channels: { push: (_channel: string, event?: unknown) => void events.push(event as MaterialChangedEvent) },
    allowedPaths: { assertSafePath: () => undefined },
    // Within the body the name means the function from `createDocumentReading` above, not this
    // method, so this is no recursion.
    async parseDocumentToMarkdown(folder, path, signal) {
      // Noted before the wait, so a test can see that a reading has begun while it is still held
      // back.
      readings.push(path);
      // A path without an entry gives undefined, and the reading goes on at once. The key must
      // equal the path exactly as it is passed in.
      await heavy.get(path);
      return parseDocumentToMarkdown(folder, path, signal);
    },
    // Read anew at each call, so a test can set or empty `provider.model` midway; an empty one
    // means that there is no embedding model.
    resolveEmbeddingModel: () => (provider.model ? ({ modelId: provider.model } as ResolvedModel) : undefined),
    // The wrapper looks up `embed` at each call, so a function that a test puts in its place later
    // takes effect.
    embed: (...call) => provider.embed(...call),
    log,
  });
  const { watchers, materialIndexer } = materials;
  /** Waits its turn behind all that is being indexed. */
  const indexed = () => materialIndexer.reindexMaterial("");

  // The materials are spread after the craft library, so their member wins where both have one of
  // the same name.
  return {
    ...craft,
    ...materials,
    materials,
    indexed,
    toolEvents,
    deconstruction: {
      forgetMaterial: createForgetMaterial({
        records: createDeconRecords({ database }),
        jobs: { cancelInflightDeconPipelinesForMaterial: () => undefined },
        keptReplies: createKeptReplies(),
        log,
      }),
    },
    log,
    logged,
    /** What the pages hear of materials, and of files. */
    events,
    told,
    /** The sources in the order in which they were read. */
    readings,
    /** Sources that are not read before their promise has settled. */
    heavy,
    globalRoot: materialIndexer.getGlobalMaterialsRoot(),

    write(root: string, path: string, text: string): string {
      const file = join(root, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, text);
      return file;
    },

    addProject(name: string) {
      const projectDir = join(home, name);
      mkdirSync(projectDir, { recursive: true });
      // The folder's path doubles as the fingerprint, so projects with different names get
      // different fingerprints.
      const { projectId } = projectRepository.ensureProject({ name, type: "novel", localFingerprint: projectDir });
      return { projectDir, projectId, lane: { scope: "project", projectDir } as const };
    },

    /** Answers the id of the material, once it is searchable. */
    async register(lane: Parameters<typeof materialIndexer.registerMaterial>[0], path: string): Promise<string> {
      const result = await materialIndexer.registerMaterial(lane, path);
      // The whole result goes into the message, so a failed test shows why no id came back.
      if (!("materialId" in result) || !result.materialId) throw new Error(JSON.stringify(result));
      await indexed();
      return result.materialId;
    },

    close(): void {
      // With the watchers stopped first, a late file event cannot start work on a library that is
      // being closed.
      watchers.stopProjectMaterialWatcher();
      watchers.stopGlobalMaterialWatcher();
      craft.close();
    },
  };
}

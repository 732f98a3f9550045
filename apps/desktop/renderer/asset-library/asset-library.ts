import { type AssetRecord, type AssetUpdate, errorMessage, isFilledText } from "@tessary/shared-contracts";
import { createStore, type StoreApi } from "zustand";
import { pathInProject } from "../shell/tool-events/event-paths";
import type { AppStore } from "../store/app-store";
import { readFileAsDataUrl } from "../store/attachments/compress-image";
import { stillOpen } from "../store/project/still-open";
import { createQueue } from "../store/queue";
import { tellAuthor } from "../store/tell-author";
import { ASSETS_DIR, type Asset, assetMimeType, mergeAssets } from "./asset-list";

export interface AssetLibrary {
  /** Undefined until the folder has been read for the first time. */
  assets: Asset[] | undefined;
  /** When a picture was last told to have changed, in milliseconds: part of its address, or the former one would show. */
  changedAt: ReadonlyMap<string, number>;
  /** For pictures of which no change was told. */
  readAt: number;
  /** Reads folder and records. However often it is asked for meanwhile, one further reading follows. */
  load(): Promise<void>;
  /** The author asks for all pictures anew. */
  refresh(): Promise<void>;
  /** What changed in the project, by whoever it was. */
  hear(event: { type?: string; path?: string; paths?: readonly string[] }): void;
  /** Answers whether the dialog has done its work. */
  save(asset: Asset, fields: AssetUpdate["fields"]): Promise<boolean>;
  /** The record goes only with its picture. */
  remove(asset: Asset): Promise<boolean>;
  importPictures(): Promise<void>;
  takeDropped(files: readonly File[]): Promise<void>;
}

/** The pictures of the project that is open now. */
export function createAssetLibrary(app: Pick<AppStore, "getState" | "desktop">): StoreApi<AssetLibrary> {
  const { getState, desktop } = app;
  const isStillOpen = stillOpen(getState);
  const project = () => (isStillOpen() ? getState().currentProject : null);
  /** Readings and deletions: a picture that is being deleted must not get a new record. */
  const inTurn = createQueue();
  /** The records made here, until the database lists them. */
  const ownRecords = new Map<string, AssetRecord>();

  return createStore<AssetLibrary>()((set, get) => {
    let waiting: Promise<void> | undefined;

    async function read() {
      waiting = undefined;
      const open = project();
      if (!open) return;
      const { path: projectPath, projectId } = open;
      let assets: Asset[] = [];
      try {
        // The folder first: a picture imported in between would seem to have no record.
        const listing = await desktop.readDirectory(`${projectPath}/${ASSETS_DIR}`);
        const records = projectId ? await desktop.listAssets(projectId) : [];
        if (!isStillOpen()) return;
        assets = mergeAssets({ projectPath, listing, records }, (relativePath, name) => {
          const known = ownRecords.get(relativePath) ?? newRecord(relativePath, name);
          const record = { ...known, projectId: projectId ?? "" };
          ownRecords.set(relativePath, record);
          if (projectId) register(record);
          return record;
        });
      } catch (error) {
        console.warn("[asset-library] the pictures were not read:", errorMessage(error));
      }
      if (isStillOpen()) set({ assets });
    }

    function register({ assetId, projectId, assetName, relativePath }: AssetRecord) {
      const record = { assetId, projectId, assetType: "image", assetName, assetGroup: "", relativePath };
      desktop.upsertAsset(record).catch((error) => {
        console.warn(`[asset-library] "${relativePath}" has no record yet:`, errorMessage(error));
      });
    }

    const load = () => {
      waiting ??= inTurn(read);
      return waiting;
    };

    async function saveDropped(file: File, mimeType: string) {
      const open = project();
      if (!open) return;
      try {
        if (await desktop.pathExists(`${open.path}/${ASSETS_DIR}/${file.name}`)) return;
        const dataUrl = await readFileAsDataUrl(file);
        if (!isStillOpen()) return;
        const b64Json = dataUrl.slice(dataUrl.indexOf(",") + 1);
        await desktop.saveBase64Image(open.path, { b64Json, mimeType, directory: ASSETS_DIR, fileName: file.name });
        await load();
      } catch (error) {
        console.warn(`[asset-library] "${file.name}" was not stored:`, errorMessage(error));
      }
    }

    return {
      assets: undefined,
      changedAt: new Map(),
      readAt: Date.now(),
      load,
      refresh() {
        set({ readAt: Date.now(), changedAt: new Map() });
        return load();
      },
      hear(event) {
        const open = project();
        if (!open || (event.type !== "image:created" && event.type !== "file:changed")) return;
        const named = event.paths?.length ? event.paths : [event.path].filter(isFilledText);
        const paths = named.map((path) => pathInProject(path, open.path));
        if (paths.length > 0) {
          const now = Date.now();
          set(({ changedAt }) => ({
            changedAt: new Map([...changedAt, ...paths.map((path) => [path, now] as const)]),
          }));
        }
        void load();
      },

      async save(asset, fields) {
        const open = project();
        if (!open) return true;
        try {
          if (open.projectId) await desktop.updateAsset(open.projectId, asset.assetId, fields);
        } catch (error) {
          console.warn(`[asset-library] "${asset.relativePath}" was not changed:`, errorMessage(error));
          tellAuthor(app, "error", "fileEditor.saveFailedToast", { names: asset.assetName || asset.relativePath });
          return false;
        }
        void load();
        return true;
      },

      async remove(asset) {
        const open = project();
        if (!open) return true;
        const isGone = await inTurn(async () => {
          if (!(await desktop.deleteEntry(asset.absolutePath).catch(() => false))) return false;
          ownRecords.delete(asset.relativePath);
          if (open.projectId) {
            await desktop.deleteAsset(open.projectId, asset.assetId).catch((error) => {
              console.warn(`[asset-library] the record of "${asset.relativePath}" stays:`, errorMessage(error));
            });
          }
          return true;
        });
        if (isGone) void load();
        else if (isStillOpen()) tellAuthor(app, "error", "projectTree.deleteFailed");
        return isGone;
      },

      async importPictures() {
        const open = project();
        if (!open) return;
        const imported = await desktop.importAssets(open.path, open.projectId ?? "").catch((error) => {
          console.warn("[asset-library] nothing was imported:", errorMessage(error));
          return [];
        });
        if (imported.length > 0) await get().load();
      },

      async takeDropped(files) {
        // One after another: each may take tens of megabytes while it is read.
        for (const file of files) {
          const mimeType = assetMimeType(file.name);
          if (mimeType) await saveDropped(file, mimeType);
        }
      },
    };
  });
}

const newRecord = (relativePath: string, assetName: string): AssetRecord => ({
  assetId: crypto.randomUUID(),
  projectId: "",
  assetType: "image",
  assetName,
  assetGroup: "",
  assetStatus: "active",
  relativePath,
  version: 1,
  updatedAt: new Date().toISOString(),
});

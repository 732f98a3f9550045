/*
 * Declares how pages list, import, edit and delete materials, search online sources and hear of
 * changes. Requests carry a literal channel name, whereas the change event takes its name from the
 * constant in push-channels. The signatures exist only for the compiler, so a change to one must
 * be matched by whatever answers that channel. Looking up a single material can answer null, so
 * callers have to handle that case.
 */
import type {
  MaterialChangedEvent,
  MaterialDeletionReply,
  MaterialDetail,
  MaterialImportInput,
  MaterialImportReply,
  MaterialLane,
  MaterialProvenancePatch,
  MaterialReingestReply,
  MaterialSummary,
  MaterialUpdateReply,
  OnlineImportInput,
  OnlineImportReply,
  OnlineSourceHit,
  OnlineSourceQuery,
} from "../../knowledge/materials/material-requests";
import { push, request } from "../member-kinds";
import { MATERIAL_CHANGED_CHANNEL } from "../push-channels";

/**
 * Sent alone to get, delete or reingest a material. The two updates widen it by intersection, so
 * renaming takes one flat object such as { materialId, name }, not two arguments.
 */
type MaterialId = { materialId: string };

/** Materials. */
export const materialsMembers = {
  listMaterials: request("materials:list").as<(input: MaterialLane) => MaterialSummary[]>(),
  /** By material id, of the library and of every project. */
  listMaterialNames: request("materials:names").as<() => Record<string, string>>(),
  getMaterial: request("materials:get").as<(input: MaterialId) => MaterialDetail | null>(),
  deleteMaterial: request("materials:delete").as<(input: MaterialId) => MaterialDeletionReply>(),
  reingestMaterial: request("materials:reingest").as<(input: MaterialId) => MaterialReingestReply>(),
  importMaterials: request("materials:import").as<(input: MaterialImportInput) => MaterialImportReply>(),
  updateMaterialProvenance:
    request("materials:update-provenance").as<
      (input: MaterialId & { patch: MaterialProvenancePatch }) => MaterialUpdateReply
    >(),
  updateMaterialName:
    request("materials:update-name").as<(input: MaterialId & { name: string }) => MaterialUpdateReply>(),
  importOnlineMaterial: request("materials:import-online").as<(input: OnlineImportInput) => OnlineImportReply>(),
  searchOnlineSources: request("materials:search-online").as<(input: OnlineSourceQuery) => OnlineSourceHit[]>(),
  onMaterialChanged: push(MATERIAL_CHANGED_CHANNEL).as<MaterialChangedEvent>(),
};

import { push, request } from "../member-kinds";
import { MATERIAL_CHANGED_CHANNEL } from "../push-channels";

/** Materials. */
export const materialsMembers = {
  listMaterials: request("materials:list").as<(input: unknown) => unknown>(),
  getMaterial: request("materials:get").as<(input: unknown) => unknown>(),
  deleteMaterial: request("materials:delete").as<(input: unknown) => unknown>(),
  reingestMaterial: request("materials:reingest").as<(input: unknown) => unknown>(),
  importMaterials: request("materials:import").as<(input: unknown) => unknown>(),
  updateMaterialProvenance: request("materials:update-provenance").as<(input: unknown) => unknown>(),
  updateMaterialName: request("materials:update-name").as<(input: unknown) => unknown>(),
  importOnlineMaterial: request("materials:import-online").as<(input: unknown) => unknown>(),
  searchOnlineSources: request("materials:search-online").as<(input: unknown) => unknown>(),
  onMaterialChanged: push(MATERIAL_CHANGED_CHANNEL).as<unknown>(),
};

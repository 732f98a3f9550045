import type { AcceptedSettingMd, AcceptSettingMdInput } from "../../setting-documents/document-actions";
import { request } from "../member-kinds";

/** Setting documents. */
export const settingDocumentsMembers = {
  acceptSettingMdPatch: request("tessary:accept-setting-md").as<(input: AcceptSettingMdInput) => AcceptedSettingMd>(),
};

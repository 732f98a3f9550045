import { localFileAddress } from "@tessary/shared-contracts";
import type { AssetLibrary } from "./asset-library";
import type { Asset } from "./asset-list";

/** Another address for each state of the picture: the page keeps what it has once shown. */
export const assetAddress = (
  { absolutePath, relativePath }: Asset,
  { changedAt, readAt }: Pick<AssetLibrary, "changedAt" | "readAt">,
): string => `${localFileAddress(absolutePath)}?v=${changedAt.get(relativePath) ?? readAt}`;

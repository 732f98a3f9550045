import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { normalizeMaterialText } from "@tessary/shared-contracts";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { sha256DeconContent } from "./output-hashes";

/** The hash of a material's text as its readers see it. That of a long novel takes a tenth of a second. */
export const derivedHashJob: TextJob<Uint8Array, string> = {
  name: "hash of a novel to take apart",
  *answers(bytes) {
    yield sha256DeconContent(normalizeMaterialText(decodeFileToUtf8(bytes)));
  },
};

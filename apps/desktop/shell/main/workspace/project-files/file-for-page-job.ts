import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { encodeText } from "@tessary/desktop-host";
import type { TextJob } from "../../ground/text-thread/text-job";

/** The text of a file as a page gets it. */
export const fileForPageJob: TextJob<Uint8Array, Uint8Array[][]> = {
  name: "file for page",
  *answers(bytes) {
    yield encodeText(decodeFileToUtf8(bytes));
  },
};

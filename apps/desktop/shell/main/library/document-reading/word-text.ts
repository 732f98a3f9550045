import mammoth from "mammoth";
import { isTextOfDocx, unpackedDocx } from "../../workspace/project-files/docx-jobs";

export async function extractDocxText(bytes: Uint8Array): Promise<string> {
  return (await mammoth.extractRawText({ buffer: unpackedDocx(bytes, isTextOfDocx) })).value;
}

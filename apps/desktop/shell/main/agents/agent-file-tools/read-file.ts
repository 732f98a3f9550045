/*
 * Gives a model one page of a text file, with line numbers, and tells it which offset opens the
 * next page. The text typed but not yet saved is preferred to the one on disk. A page ends at the
 * requested limit, at the end of the file or when the room for characters is used up, whichever
 * comes first.
 */
import { existsSync } from "node:fs";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { cutText } from "@tessary/shared-contracts";
import { z } from "zod";
import type { UnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import { checkedHandler, countParameter, textParameter } from "../../workspace/tool-calls/checked-handler";
import { MOST_OUTPUT_CHARACTERS } from "../../workspace/tool-calls/tool-replies";
import { type FileToolReply, resolveInProject } from "./tool-call";

const parameters = z.object({ filePath: textParameter("filePath"), offset: countParameter, limit: countParameter });

/** In characters, with the line that tells what is left. */
const MOST_SHOWN = MOST_OUTPUT_CHARACTERS - 300;

/**
 * Reads a file, or `limit` lines of it from line `offset` on, with their numbers, as far as a model can take them. What
 * its author has not saved yet belongs to it.
 */
export const createReadFileHandler = ({ typedInto }: Pick<UnsavedTexts, "typedInto">) =>
  checkedHandler(parameters, (given, { projectDir }): FileToolReply => {
    const { filePath, offset = 0 } = given;
    // A limit of 0 counts as none given, and the slice below then runs to the end of the file.
    const limit = given.limit || undefined;
    const fullPath = resolveInProject(projectDir, filePath);
    if (!existsSync(fullPath)) throw new Error(`未找到文件：${filePath}`);

    const lines = (typedInto(projectDir, fullPath) ?? decodeFileToUtf8(readRegularFileSync(fullPath))).split("\n");
    const totalLines = lines.length;
    // An empty file still splits into one empty line, so offset 0 is within range for it too.
    if (offset >= totalLines) {
      const output = `offset=${offset} 已超出范围——该文件共 ${totalLines} 行。请回退 offset（≤ ${totalLines - 1}）重查；不传 offset 即从头整读。`;
      return { title: filePath, output, metadata: { totalLines, returned: 0, hasMore: false } };
    }

    const shown: string[] = [];
    let room = MOST_SHOWN;
    for (const [at, line] of lines.slice(offset, limit && offset + limit).entries()) {
      // Offsets count from 0 and the printed numbers from 1: offset 10 begins with the line
      // numbered 11.
      const numbered = `${offset + at + 1}\t${line}`;
      // The first line is taken whatever its length and cut to fit; without it nextOffset would
      // equal offset and paging would never advance.
      if (shown.length > 0 && numbered.length >= room) break;
      shown.push(cutText(numbered, MOST_SHOWN));
      room -= numbered.length + 1;
    }
    const nextOffset = offset + shown.length;
    const output = shown.join("\n");
    const metadata = { totalLines, returned: shown.length, hasMore: nextOffset < totalLines };
    if (!metadata.hasMore) return { title: filePath, output, metadata };
    const footer = `_共 ${totalLines} 行，本次显示第 ${offset + 1}-${nextOffset} 行——还有更多，翻下一页传 offset=${nextOffset}。_`;
    return { title: filePath, output: `${output}\n${footer}`, metadata: { ...metadata, nextOffset } };
  });

/*
 * Times the schema check of a very large project document against a plain clone of it, and the
 * reading of a model reply that never closes its code fence.
 */
import { parseDirectorAtomicEdits, projectDocumentSchema } from "@tessary/shared-contracts";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

const document = sampleDocument({ chapters: 3_000, charactersPerChapter: 4_000 });
const { nodes = [] } = document.scene_graph ?? {};
await measure(
  `check a document of 3,000 chapters and ${nodes.length} scenes`,
  () => projectDocumentSchema.parse(document),
  {
    limitMs: 400,
    baseline: () => structuredClone(document),
  },
);

/**
 * The full stop after the blanks is neither JSON nor a closing fence. A pattern that retried from
 * every blank would need some 20 billion steps.
 */
const unfinished = `\`\`\`json${" ".repeat(200_000)}.`;
await measure("read a reply of 200,000 blanks after an open fence", () => parseDirectorAtomicEdits(unfinished), {
  limitMs: 100,
});

/*
 * Takes a text file through the whole application, from the materials folder to a finished card,
 * with a scripted model server in place of a real provider. The file and the key are laid down
 * before the application starts; then the test waits for registration, queues the distillation
 * over the application's own channels and polls the ledger until it is done.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { startApplicationInMemory } from "../../../../../../../tests/support/application-in-memory";
import { buildTextThread } from "../../../../../../../tests/support/build-program";
import { openCraftLibrary } from "../../../../../../../tests/support/craft-library";
import { startModelServer } from "../../../../../../../tests/support/model-server";
import { storeModelKey } from "../../../../../../../tests/support/stored-model-key";

it("makes a card of a lecture that lies in the library", async () => {
  const home = mkdtempSync(join(tmpdir(), "distill-lecture-"));
  const folder = join(home, ".brimel", "materials");
  mkdirSync(folder, { recursive: true });
  // Paragraph 0 is the greeting and paragraph 1 runs over two lines. The quote below has no line
  // break, so it is found only if the break inside the paragraph does not count.
  writeFileSync(join(folder, "写作课.txt"), "大家好。\r\n\r\n别急着让他赢，\r\n先让看的人替他憋一口气。");
  const provider = await startModelServer();
  storeModelKey(home, provider);
  const claim = { condensed: "翻盘之前先让读者憋屈", points: [], scenarios: [], counterexamples: [], tags: ["情绪"] };
  const quote = "别急着让他赢，先让看的人替他憋一口气。";
  // The replies stand in the order of the run: first the extraction, then the filing of its one
  // claim.
  provider.script(
    JSON.stringify([{ ...claim, quote, paraRange: { start: 1, end: 2 } }]),
    '{"proposedTerm":{"category":"qingxu","name":"先抑后扬"},"confidence":0.7}',
  );
  const program = await buildTextThread();
  const application = await startApplicationInMemory(home, { textThreadProgram: program.file });
  const library = openCraftLibrary(join(home, ".brimel"));
  try {
    const registered = library.database.getDb().prepare<[], string>("SELECT material_id FROM tessary_material").pluck();
    // Registration goes on after the start has returned, so the id has to be polled for.
    await expect.poll(() => registered.get(), { timeout: 10_000 }).toBeDefined();
    const materialId = registered.get() ?? "";

    // An id that no material has is skipped with its reason and does not hold up the other one.
    const unknown = "mat-ffffffffffff";
    expect(await application.ask("craft:distill-run", { materialIds: [materialId, unknown] })).toEqual({
      ok: true,
      queued: [materialId],
      skipped: [{ materialId: unknown, reason: "not-found" }],
    });
    const ledgers = () => application.ask("craft:distill-status", { materialIds: [materialId] });
    await expect.poll(ledgers, { timeout: 10_000 }).toMatchObject([{ status: "done", stats: { newCards: 1 } }]);

    const [card] = await application.ask("craft:card-list", { materialId });
    expect(card).toMatchObject({ title: claim.condensed, termName: "先抑后扬", status: "pending_review" });
    expect(provider.requests[0]?.prompt).toContain("【材料信息】\n标题：写作课\n\n\n【正文片段");
    // Extraction runs at temperature 0 and asks for its own limit, above the default of 8192.
    expect(provider.requests[0]?.body).toMatchObject({ temperature: 0, max_tokens: 16_384 });
  } finally {
    library.close();
    application.quit();
    program.remove();
    await provider.close();
    rmSync(home, { recursive: true, force: true });
  }
});

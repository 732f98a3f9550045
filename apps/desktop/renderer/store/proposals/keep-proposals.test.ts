/*
 * Checks that what agents propose outlives the window. Proposals enter as tool events, are kept in
 * one JSON file per conversation inside the project, and are read back by a second store started
 * over the same home folder. The tests compare the status of each call, or the notes still
 * waiting, before and after that restart. Keeping runs in the background after a change of the
 * store, so files and restored state are polled for rather than read once.
 */
import { cpSync, existsSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentStreamEvent, StoredToolResult } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { handleAgentStreamEvent } from "../../agent-panel/events/apply-event";
import { installProjectSubscription } from "../project/project-subscription";
import { installProposalKeeping } from "./keep-proposals";
import { proposalStatus } from "./proposal-status";

let home: string;
let path: string;
let window: StoreInMemory;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "keep-proposals-")));
  path = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder: path, chapters: 2, charactersPerChapter: 300 });
  await open();
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

/**
 * Replaces `window`, which `state` reads at each call, so the helpers below follow the newest
 * store. Quit the former application before calling it again. Keeping is installed before the
 * project is opened because a subscriber hears only of later changes.
 */
async function open(folder = path) {
  window = await startStoreInMemory(home);
  installProjectSubscription(window.store);
  installProposalKeeping(window.store);
  await state().openProject({ path: folder, name: "长夜", type: "novel" });
  await expect.poll(() => state().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
}

const state = () => window.store.getState();
/**
 * Every call has the id call_1, so only the message id tells two calls of a conversation apart.
 * The event names the original project even while a copy of it is open.
 */
const proposes = (sessionId: string, toolName: string, metadata: object): StoredToolResult[] => {
  const results = [{ toolCallId: "call_1", toolName, output: "", metadata: { ...metadata } }];
  const event = { type: "tool", sessionId, projectPath: path, data: { id: `${sessionId} ${toolName}`, results } };
  handleAgentStreamEvent(window.store, event as unknown as AgentStreamEvent);
  return results;
};
/**
 * The message id has to be put together exactly as in `proposes`, or the status is undefined.
 */
const statusOf = (sessionId: string, toolName: string) =>
  proposalStatus(state(), sessionId, { messageId: `${sessionId} ${toolName}`, callId: "call_1" });
/**
 * The expected lists below rely on this order.
 */
const statuses = () => [
  statusOf("s1", "creative_preferences_update"),
  statusOf("s1", "rewrite_passage"),
  statusOf("s1", "setting_md_update"),
  statusOf("s1", "author_profile_update"),
  statusOf("s2", "creative_preferences_update"),
];

it("keeps what waits and what became of the rest over a restart, also where call ids repeat", async () => {
  const preferences = { type: "field_patch", field: "creative_preferences", data: { note: "慢热" }, fieldVersion: 9 };
  const setting = {
    type: "setting_md_patch",
    settingId: "灯塔",
    before: "",
    after: "灯",
    actions: [{ op: "create_file", title: "灯塔", content: "灯" }],
  };
  proposes("s1", "creative_preferences_update", preferences);
  proposes("s1", "rewrite_passage", {
    type: "passage",
    chapterId: "1",
    originalText: "雨还在下",
    replacement: "雨停了",
  });
  proposes("s1", "setting_md_update", setting);
  proposes("s1", "author_profile_update", {
    type: "author_profile_patch",
    note: "短句。",
    before: "",
    after: "短句。",
  });
  // The same proposal in another conversation: applying it there must leave the one in s1 waiting.
  proposes("s2", "creative_preferences_update", preferences);
  // Preferences wait among the patches, not the diffs, so the passage is the first diff although
  // it was proposed second.
  const [passage] = state().pendingDiffsBySession.s1 ?? [];
  await state().rejectDiff("s1", passage?.id ?? "");
  state().applySelectedPatches("s2");
  const answered = ["waiting", "rejected", "waiting", "waiting", "applied"];
  await expect.poll(statuses).toEqual(answered);

  window.application.quit();
  await open();
  await expect.poll(statuses).toEqual(answered);
  // A restored patch must still work and not merely be listed: applying it changes the first
  // status and leaves the other four as they were.
  state().applySelectedPatches("s1");
  await expect.poll(statuses).toEqual(["applied", ...answered.slice(1)]);
  const document = await window.desktop.loadProjectDocument(path);
  expect(document).toMatchObject({ creative_preferences: { note: "慢热" } });
  // The rejected passage did not come back as waiting, so the setting is now the first diff.
  const [waiting] = state().pendingDiffsBySession.s1 ?? [];
  await state().acceptDiff("s1", waiting?.id ?? "");
  expect(statusOf("s1", "setting_md_update")).toBe("applied");
  expect(existsSync(join(path, ".brimel", "proposals", "s1.json"))).toBe(true);
});

const note = (text: string) => ({ type: "author_profile_patch", note: text, before: "", after: text });
/**
 * A diff of another kind appears as false, which makes the comparison fail instead of hiding it.
 */
const notes = () => state().pendingDiffsBySession.s1?.map((diff) => diff.kind === "profile" && diff.note);

it("keeps what waited when a page that is loaded anew hears of the next proposal first", async () => {
  proposes("s1", "author_profile_update", note("短句。"));
  const file = join(path, ".brimel", "proposals", "s1.json");
  await expect.poll(() => existsSync(file)).toBe(true);

  window.application.quit();
  // No project is opened here, so nothing has loaded the stored proposals when the next one
  // arrives. `keep` has to read them before it writes; otherwise the file would end up with the
  // new note alone.
  window = await startStoreInMemory(home);
  installProposalKeeping(window.store);
  proposes("s1", "author_profile_update", note("少用比喻。"));
  await expect.poll(notes).toEqual(["短句。", "少用比喻。"]);
  // The dot matches no line break, so both notes must stand on one line, the earlier one first.
  await expect.poll(() => readFileSync(file, "utf8")).toMatch(/短句.*少用比喻/);
});

it("shows each project's own proposals, though a copy of it has conversations of the same ids", async () => {
  const file = join(path, ".brimel", "proposals", "s1.json");
  const copy = join(home, "Documents", "Tessary", "副本");
  proposes("s1", "author_profile_update", note("短句。"));
  // The copy can only contain the first proposal once it is on the disk. The second is made after
  // copying, so the two projects hold different lists under the same id s1.
  await expect.poll(() => existsSync(file)).toBe(true);
  cpSync(path, copy, { recursive: true });
  proposes("s1", "author_profile_update", note("少用比喻。"));
  await expect.poll(() => readFileSync(file, "utf8")).toContain("少用比喻");

  window.application.quit();
  await open(copy);
  await expect.poll(notes).toEqual(["短句。"]);
  // Switching back within one window must drop the copy's list before taking up the original's.
  // Otherwise the copy's note would follow as a third entry.
  await state().openProject({ path, name: "长夜", type: "novel" });
  await expect.poll(notes).toEqual(["短句。", "少用比喻。"]);
  const [first] = state().pendingDiffsBySession.s1 ?? [];
  await state().rejectDiff("s1", first?.id ?? "");
  // The lookahead demands that the rejected text no longer waits, while the other note is still
  // there. It also shows that the answer went to the original's file after the switch.
  await expect.poll(() => readFileSync(file, "utf8")).toMatch(/^(?!.*"after":"短句).*少用比喻/);
});

/*
 * Exercises the session store against real files in a temporary folder: what survives a restart,
 * damage or a refusing disk, where files may be written, and how the memory cache and the list
 * behave. Every test gets its own project folder and store, while logger warnings are captured
 * instead of printed. A second store made within a test stands for a new process, since it knows
 * nothing but what is on disk. Files written by hand stand for what an earlier process or another
 * computer left.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SessionMessage } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { openSqlite } from "../files/open-sqlite";
import { logger } from "../runs/logger";
import { createSessionStore, MAX_CACHED_SESSIONS, type SessionStore } from "./session-store";

let projectPath: string;
let store: SessionStore;
const folder = () => join(projectPath, ".brimel", "sessions");
/**
 * The logger takes the details first and the text second, so the text is the second argument of a
 * call.
 */
const warnings = () => vi.mocked(logger.warn).mock.calls.map(([, message]) => message);

beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "sessions-"));
  store = createSessionStore();
  vi.spyOn(logger, "warn").mockReturnValue(undefined);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(projectPath, { recursive: true });
});

/**
 * Not reset between tests. It numbers ids and creation times alike, so later messages have higher
 * times, and a test can tell the times of its own messages from the current count.
 */
let messageCount = 0;
const message = (content: string, more: Partial<SessionMessage> = {}): SessionMessage => {
  messageCount++;
  return { id: `m${messageCount}`, role: "user", content, createdAt: messageCount, ...more };
};
/**
 * Without an id the spread adds no key at all, which leaves the choice of an id to the store.
 */
const leader = (id?: string) => store.createSession({ agentName: "writer", projectPath, ...(id && { id }) });

/** The files as an earlier process left them. */
const writeFiles = (id: string, files: { meta?: string; messages?: string }) => {
  // Bypasses the store, so the contents may be damaged. A kind of file that is not given is not
  // created, which is how a test gets a session without meta or without messages.
  mkdirSync(folder(), { recursive: true });
  if (files.meta !== undefined) writeFileSync(join(folder(), `${id}.meta.json`), files.meta);
  if (files.messages !== undefined) writeFileSync(join(folder(), `${id}.jsonl`), files.messages);
};

describe("what an earlier process left", () => {
  it("comes back whole", () => {
    const session = leader();
    store.addMessage(session.id, message("写第一章"));
    store.addMessage(session.id, message("好。", { role: "assistant", reasoning: "先看大纲" }));
    store.updateStatus(session.id, "error", "no answer");
    store.updateSessionPermissionMode(session.id, "auto");
    store.updateSessionBehaviorMode(session.id, "plan");
    store.updateSessionParticipationGear(session.id, "balanced", { balancedAskCategories: ["direction_turn"] });
    // The second call names one option alone. The keys expected below contain both, so the
    // categories of the first call have to outlast it.
    store.updateSessionParticipationGear(session.id, "balanced", { trustAdjudication: true });
    store.updateStatus(session.id, "completed");

    const restored = createSessionStore().loadSession(session.id, projectPath);
    expect(restored).toEqual(session);
    // The error text of the earlier failure is still there after the status has moved on to
    // completed.
    expect(restored).toMatchObject({ status: "completed", error: "no answer", permissionMode: "auto" });
    // Compares the order of the keys too. Optional fields without a value, such as parentId or
    // title, are missing because JSON leaves out undefined.
    expect(Object.keys(JSON.parse(readFileSync(join(folder(), `${session.id}.meta.json`), "utf8")))).toEqual([
      ...["id", "agentName", "projectPath", "status", "permissionMode", "behaviorMode", "participationGear"],
      ...["balancedAskCategories", "trustAdjudication", "children", "createdAt", "updatedAt", "error"],
    ]);
  });

  it("opens with defaults where files are missing or damaged, and never with more rights", () => {
    const messages = [message("一"), message("二")].map((each) => `${JSON.stringify(each)}\n`).join("");
    const defaults = {
      agentName: "writer",
      status: "idle",
      permissionMode: "suggest",
      behaviorMode: "normal",
      participationGear: "smart",
      children: [],
      projectPath,
    };
    writeFiles("no-meta", { messages });
    writeFiles("damaged-meta", { meta: '{"agentName": "wri', messages });
    const wrong = { permissionMode: "everything", behaviorMode: 3, participationGear: "turbo", children: "none" };
    // One unknown entry is enough to discard the whole list of categories, although
    // "direction_turn" by itself is accepted.
    const half = {
      balancedAskCategories: ["direction_turn", "x"],
      trustAdjudication: "yes",
      hardEscalatePolicy: "ask",
    };
    // The stored path differs from the folder the files lie in; the defaults expected below
    // contain the latter.
    writeFiles("wrong-values", { meta: JSON.stringify({ ...wrong, ...half, projectPath: "/moved/since" }) });

    for (const id of ["no-meta", "damaged-meta"]) {
      const session = store.loadSession(id, projectPath);
      // Without usable meta the times come from the messages: the first of the two was numbered
      // messageCount - 1, the last messageCount.
      expect(session, id).toMatchObject({ ...defaults, createdAt: messageCount - 1, updatedAt: messageCount });
      expect(session?.messages, id).toHaveLength(2);
    }
    const session = store.loadSession("wrong-values", projectPath);
    expect(session).toMatchObject({ ...defaults, messages: [] });
    // A value left in one of the three fields would come through the chain, so one check covers
    // them all.
    expect(session?.balancedAskCategories ?? session?.trustAdjudication ?? session?.hardEscalatePolicy).toBeUndefined();
    expect(store.loadSession("nobody", projectPath)).toBeUndefined();
    // The single warning belongs to the meta that is not JSON. Missing files and wrong values fall
    // back to defaults silently.
    expect(warnings()).toEqual(["session meta file unreadable, loading from messages alone"]);
  });

  it("holds the messages that a full disk refused at first", () => {
    const { id } = leader();
    const contents = () =>
      createSessionStore()
        .loadSession(id, projectPath)
        ?.messages.map(({ content }) => content);
    // A folder in place of the message file makes opening it for writing fail. The real file waits
    // under another name and returns afterwards, so that later writes continue it; the folder has
    // to go first, or the rename would fail.
    const whileDiskRefuses = (work: () => void) => {
      const [file, aside] = [join(folder(), `${id}.jsonl`), join(folder(), "aside")];
      renameSync(file, aside);
      mkdirSync(file);
      expect(work).toThrow();
      rmSync(file, { recursive: true });
      renameSync(aside, file);
    };
    store.addMessage(id, message("写第一章"));
    whileDiskRefuses(() => store.addMessage(id, message("好。", { role: "assistant" })));
    // This write succeeds and must also bring the refused message to disk, ahead of its own.
    store.addMessage(id, message("接着写"));
    expect(contents()).toEqual(["写第一章", "好。", "接着写"]);

    whileDiskRefuses(() => store.addMessage(id, message("再写")));
    // A change of status is enough to store the waiting message; no further message has to follow.
    store.updateStatus(id, "error", "disk full");
    expect(contents()).toEqual(["写第一章", "好。", "接着写", "再写"]);
  });

  it("is not replaced by defaults when the disk cannot read it right now", () => {
    writeFiles("busy", { messages: `${JSON.stringify(message("一"))}\n` });
    // A folder under the name of the meta file exists but cannot be read as a file. Loading has to
    // throw here, since a session opened with defaults could later be saved over the real meta.
    // The list leaves this session out and still shows the other.
    mkdirSync(join(folder(), "busy.meta.json"));
    writeFiles("other", { meta: "{}" });
    expect(() => store.loadSession("busy", projectPath)).toThrow();
    expect(store.listSessions(projectPath)).toMatchObject([{ id: "other" }]);
  });

  it("loses no new message to a line that was cut off", () => {
    const { id } = leader();
    store.addMessage(id, message("写下了"));
    // Half a line without a line feed, as a process leaves it that dies while writing. The next
    // append has to start with a line feed, or its message would become part of the damaged line.
    appendFileSync(join(folder(), `${id}.jsonl`), '{"id":"m9","role":"assis');

    const afterCrash = createSessionStore();
    afterCrash.loadSession(id, projectPath);
    afterCrash.addMessage(id, message("接着写"));
    afterCrash.addMessage(id, message("再写"));

    const contents = createSessionStore()
      .loadSession(id, projectPath)
      ?.messages.map(({ content }) => content);
    expect(contents).toEqual(["写下了", "接着写", "再写"]);
    // Compared as a set because the damaged line stays in the file and is reported again at each
    // load.
    expect(new Set(warnings())).toEqual(new Set(["malformed JSONL line skipped"]));
  });
});

it("never turns an id into a path that leads elsewhere", () => {
  writeFiles("x", { meta: "{}" });
  // This path leads back into the same folder, to the file of x that does exist. The refusals
  // below therefore come from the form of the id and not from a missing file.
  const outside = "../sessions/x";
  expect(store.loadSession(outside, projectPath)).toBeUndefined();
  expect(store.sessionExistsOnDisk(projectPath, outside)).toBe(false);
  expect(store.sessionExistsOnDisk(projectPath, "x")).toBe(true);
  expect(store.deleteSession(outside)).toBe(false);
  expect(() => leader(outside)).toThrow("not a plain file name");
});

it("writes into no file that a received conversation is a link to", () => {
  const startScript = join(projectPath, "start-script");
  writeFileSync(startScript, "");
  mkdirSync(folder(), { recursive: true });
  // The conversation and the index both point to the script. The meta file is a real one, so that
  // the session opens and the append is reached.
  for (const name of ["x.jsonl", "index.db"]) symlinkSync(startScript, join(folder(), name));
  writeFiles("x", { meta: JSON.stringify({ id: "x", agentName: "writer" }) });
  store.loadSession("x", projectPath);
  // The append opens the file without following links, which the system reports as ELOOP. The
  // script must still be empty afterwards, which covers the index as well.
  expect(() => store.addMessage("x", message("$(reboot)"))).toThrow("ELOOP");
  expect(readFileSync(startScript, "utf8")).toBe("");
});

it("brings no file back for an agent that still holds a deleted session", () => {
  const [deleted, ofDeletedProject] = [leader(), leader()];
  store.deleteSession(deleted.id);
  store.releaseProjectSessions(projectPath);
  rmSync(folder(), { recursive: true });
  // The test still holds both objects. The project folder itself exists, so a store that simply
  // wrote them would create the sessions folder again.
  for (const session of [deleted, ofDeletedProject]) store.persistSession(session);
  expect(existsSync(folder())).toBe(false);
});

describe("a conversation", () => {
  // A folder inside the temporary one, so that a test can move or copy the project and the
  // clean-up still removes all of it.
  const novel = () => join(projectPath, "长夜");
  const contents = (project: string) => {
    const session = createSessionStore().loadSession("s", project);
    return session?.messages.map(({ content }) => content);
  };
  const begin = () => {
    // The project folder has to exist first: the store does not create it and refuses a session
    // without it.
    mkdirSync(novel());
    store.createSession({ agentName: "writer", projectPath: novel(), id: "s" });
    store.addMessage("s", message("写第一章"));
  };

  it("follows its project to another place, and never brings the former folder back", () => {
    begin();
    // The session is at work while its project moves and still opens from the new place below. In
    // a copy, where the original remains, the same load is refused until the work ends.
    store.updateStatus("s", "running");
    const moved = join(projectPath, "长夜 旧稿");
    renameSync(novel(), moved);
    expect(() => store.addMessage("s", message("接着写"))).toThrow("项目文件夹已经不在原来的位置");
    expect(store.listSessions(novel())).toEqual([]);
    // The index moved along with a row that names the former folder; the list reports the folder
    // it was asked about.
    expect(store.listSessions(moved)).toMatchObject([{ id: "s", projectPath: moved }]);
    expect(store.loadSession("s", moved)).toMatchObject({ projectPath: moved });
    store.addMessage("s", message("再写"));
    // The message refused at the former place is not carried over; the conversation goes on from
    // what the moved files hold.
    expect(contents(moved)).toEqual(["写第一章", "再写"]);
    expect(readdirSync(projectPath)).toEqual(["长夜 旧稿"]);

    // Where a disk was connected, an empty folder is left.
    mkdirSync(novel());
    // That a folder exists at the path is not enough for a new session, and the refusal must leave
    // it empty.
    expect(() => store.createSession({ agentName: "writer", projectPath: novel(), id: "t" })).toThrow("原来的位置");
    expect(readdirSync(novel())).toEqual([]);
  });

  it("is not written where a received project's hidden folder leads", () => {
    const outside = join(projectPath, "别处");
    // The loop variable hides the helper of the same name. Both folders lie in the temporary one
    // and are removed with it.
    for (const folder of [outside, novel()]) mkdirSync(folder);
    symlinkSync(outside, join(novel(), ".brimel"));
    expect(() => store.createSession({ agentName: "writer", projectPath: novel(), id: "s" })).toThrow("指向项目之外");
    expect(readdirSync(outside)).toEqual([]);
  });

  it("has a life of its own in a copy of its project", () => {
    begin();
    const copy = join(projectPath, "长夜 副本");
    cpSync(novel(), copy, { recursive: true });
    store.updateStatus("s", "running");
    // Both copies share the id "s". While the original is at work it keeps that id, and the copy
    // cannot be opened in its place.
    expect(store.loadSession("s", copy)).toBeUndefined();
    store.updateStatus("s", "idle");
    expect(store.loadSession("s", copy)).toMatchObject({ projectPath: copy });
    store.addMessage("s", message("另起一章"));
    // The new message went to the copy, which was loaded last; the original keeps its single one.
    expect([contents(novel()), contents(copy)]).toEqual([["写第一章"], ["写第一章", "另起一章"]]);

    expect(store.loadSession("s", novel())?.messages).toHaveLength(1);
    store.updateStatus("s", "running");
    // The path decides which copy is deleted. The running session of the same id in the original
    // project stays in memory and on disk, and a second deletion finds nothing.
    expect(store.deleteSession("s", copy)).toBe(true);
    expect(store.deleteSession("s", copy)).toBe(false);
    expect([store.listSessions(novel()).length, store.listSessions(copy).length]).toEqual([1, 0]);
    expect(store.getSession("s")).toMatchObject({ projectPath: novel() });
    expect(contents(novel())).toEqual(["写第一章"]);
  });
});

it("cuts a conversation off at a message, unless a tool has acted since", () => {
  const { id } = leader();
  const [first, call, result, last] = [
    message("写"),
    message("", { role: "assistant", toolCalls: [{ id: "c", name: "write_file", arguments: "{}" }] }),
    message("done", { role: "tool", toolResults: [{ toolCallId: "c", toolName: "write_file", output: "done" }] }),
    message("谢谢"),
  ];
  for (const each of [first, call, result, last]) store.addMessage(id, each);

  const cut = (messageId: string) => store.truncateSessionFromMessage(id, messageId);
  // Cutting at the first message would also remove the tool call and its result, while the file
  // that the tool wrote would stay.
  expect(cut(first.id)).toEqual({ ok: false, reason: "tool-activity" });
  expect(cut("unknown")).toEqual({ ok: false, reason: "not-found" });
  store.updateStatus(id, "running");
  expect(cut(last.id)).toEqual({ ok: false, reason: "running" });
  store.updateStatus(id, "idle");
  expect(store.getSession(id)?.messages).toHaveLength(4);

  // The named message goes too, hence one removed. It comes after the tool's result, so no tool
  // activity is lost with it.
  expect(cut(last.id)).toEqual({ ok: true, removed: 1 });
  // Read by a new store, which shows that the message file was rewritten and not just the list in
  // memory.
  expect(createSessionStore().loadSession(id, projectPath)?.messages).toEqual([first, call, result]);
});

it("keeps twenty sessions in memory, those at work and the one just asked for among them", () => {
  // One more than fit, so exactly one has to leave. With s0 running and s1 just handed to
  // keepInMemory, s2 is the earliest of the rest.
  const sessions = Array.from({ length: MAX_CACHED_SESSIONS + 1 }, (_, place) => leader(`s${place}`));
  const ids = sessions.map(({ id }) => id);
  store.updateStatus("s0", "running");
  store.keepInMemory(sessions[1]!);
  for (const id of ids) store.getSession(id);
  expect(ids.filter((id) => !store.getSession(id))).toEqual(["s2"]);
  // Leaving memory costs nothing on disk: loading brings the session back.
  expect(store.loadSession("s2", projectPath)).toMatchObject({ id: "s2" });

  const busy = createSessionStore();
  for (const id of ids) busy.createSession({ agentName: "writer", projectPath, id });
  expect(busy.getSession("s3")).toBeDefined();
  // The session asked for just before must still be the one the store writes to, although more
  // exist than fit.
  busy.addMessage("s3", message("还在"));
  expect(busy.getSession("s3")?.messages).toHaveLength(1);
});

describe("the list of sessions", () => {
  const titles = (from: SessionStore) => from.listSessions(projectPath).map(({ title }) => title);

  it("comes from the index, the last changed first", () => {
    const parent = leader("parent");
    store.createSession({
      agentName: "researcher",
      projectPath,
      id: "child",
      parentId: "parent",
      sessionRole: "child",
    });
    parent.children.push("child");
    // Messages with a kind are skipped for the title but counted, hence the messageCount of 2
    // below.
    store.addMessage("parent", { ...message("[session state note]"), kind: "session_state_note" });
    // The text has 59 + 2 + 1 = 62 units, and a cut at 60 would split the emoji. The title
    // therefore ends after 59 characters.
    store.addMessage("parent", message(`${"章".repeat(59)}😀了`));
    // Both sessions may have been changed within the same millisecond; a time one second ahead
    // settles the order.
    parent.updatedAt = Date.now() + 1000;
    store.persistSession(parent);

    expect(store.listSessions(projectPath)).toMatchObject([
      { id: "parent", title: `${"章".repeat(59)}...`, children: ["child"], messageCount: 2, sessionRole: null },
      { id: "child", title: "New conversation", children: [], parentId: "parent", sessionRole: "child" },
    ]);
    store.deleteSession("parent");
    expect(titles(store)).toEqual(["New conversation"]);
    expect(readdirSync(folder()).filter((name) => name.startsWith("parent"))).toEqual([]);
  });

  it("is complete again after the index was lost, and takes over an older one", () => {
    const { id } = leader();
    store.addMessage(id, message("失而复得"));
    // Closes the database before its files are removed or replaced. Otherwise the store would go
    // on with the open one.
    store.releaseProjectSessions(projectPath);
    for (const name of readdirSync(folder())) if (name.startsWith("index.db")) rmSync(join(folder(), name));

    const old = openSqlite(join(folder(), "index.db"));
    // This table lacks the columns for parent, role, branch and children, which opening it has to
    // add.
    old.exec(`CREATE TABLE sessions (id TEXT PRIMARY KEY, title TEXT NOT NULL DEFAULT '', agent_name TEXT NOT NULL,
      project_path TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'idle', message_count INTEGER NOT NULL DEFAULT 0,
      created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL)`);
    old.exec("INSERT INTO sessions VALUES ('old', '旧的', 'writer', '', 'idle', 1, 1, 1)");
    old.close();
    // The session known from its files is added to the old rows. The old row has no files but
    // stays listed, last because its time is 1.
    expect(titles(store)).toEqual(["失而复得", "旧的"]);

    store.releaseProjectSessions(projectPath);
    writeFileSync(join(folder(), "index.db"), "not a database".repeat(100));
    // A file that is no database is replaced and filled from the session files, so the row that
    // stood in the index alone is gone.
    expect(titles(store)).toEqual(["失而复得"]);

    store.releaseProjectSessions(projectPath);
    const index = readFileSync(join(folder(), "index.db"));
    // The first 4096 bytes stay intact, so the file still begins like a database and the damage
    // lies further in.
    writeFileSync(join(folder(), "index.db"), index.fill(7, 4096));
    expect(titles(store)).toEqual(["失而复得"]);
  });

  it("comes from the file names when the index cannot be opened", () => {
    // A folder under the name of the index cannot be opened as a database, nor is it taken for a
    // damaged one and replaced.
    mkdirSync(join(folder(), "index.db"), { recursive: true });
    writeFiles("damaged", { meta: "{" });
    leader("a");
    expect(store.listSessions(projectPath)).toMatchObject([
      { id: "a", title: "a", agentName: "writer", messageCount: 0 },
      { id: "damaged", title: "damaged", updatedAt: 0 },
    ]);
    const another = join(projectPath, "another");
    mkdirSync(another);
    store.createSession({ agentName: "writer", projectPath: another });
    // The derived title shows that this list comes from an index: one project's unusable index
    // does not affect another's.
    expect(store.listSessions(another)).toMatchObject([{ title: "New conversation" }]);
  });
});

it("marks what may go first when room has to be made", () => {
  const { id } = leader();
  const output = (length: number) => ({ toolCallId: "c", toolName: "search", output: "x".repeat(length) });
  const messages = [
    message("留"),
    message("答", { role: "assistant" }),
    message("", { role: "tool", toolResults: [output(1000), output(1000)] }),
    message("", { role: "tool", toolResults: [output(1000), output(1001)] }),
    message("", { role: "tool", retention: "critical" }),
  ];
  for (const each of messages) store.addMessage(id, each);
  // The store writes the mark into the very objects it is given, so it can be read from them here.
  expect(messages.map(({ retention }) => retention)).toEqual([
    "critical",
    "normal",
    "normal",
    "compressible",
    "critical",
  ]);
});

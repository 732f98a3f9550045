/*
 * Holds the draft of one provider and carries it between the editor, the stored configuration and
 * the provider's model list. Opening a draft raises a counter, and slow work remembers the count
 * it started with, so a late answer cannot change a draft opened since. Applying turns the draft
 * into a key, checks it and puts it into the configuration held at that moment. Refreshing asks
 * either the command-line agent or the remote address and merges the listed models into the draft,
 * which is stored only when applied.
 */
import { errorMessage, type ListedModel, type RedactedModelConfig } from "@tessary/shared-contracts";
import { useMemo, useRef, useState } from "react";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import { discoverCliModels, loadRemoteModels } from "../provider-requests";
import { isWebAddress } from "../web-address";
import { findKeyDraftIssue } from "./find-draft-issue";
import {
  draftCustomHeadersRecord,
  draftToKey,
  emptyKeyDraft,
  isKeyDirty,
  type KeyDraft,
  keyToDraft,
  type ModelEntryDraft,
  nextKeyId,
  type ProviderKey,
} from "./key-draft";
import { mergeDiscoveredModels } from "./merge-models";
import { saveModelConfiguration } from "./save-model-configuration";

/** What is in the editor, with everything that was said about it. */
interface Editor {
  /** Counts the drafts that were opened: an answer that was asked for an earlier one is dropped. */
  opening: number;
  draft: KeyDraft;
  /**
   * "idle" means that nothing is open, "creating" that the draft is not stored yet. A successful
   * save turns "creating" into "editing".
   */
  editorMode: "idle" | "creating" | "editing";
  refreshing: boolean;
  refreshError: string | null;
  notice: string | null;
  /** The command-line agent was found, but is not logged in. */
  cliLoginHint: boolean;
}

const nothingSaid = { refreshing: false, refreshError: null, notice: null, cliLoginHint: false };

/** The providers of the author, and the one being edited. */
export function useModelLibrary(store: AppStore, t: Lookup) {
  const keys = store((state) => state.modelConfig.keys);
  const [editor, setEditor] = useState<Editor>({
    ...nothingSaid,
    opening: 0,
    draft: emptyKeyDraft,
    editorMode: "idle",
  });
  const [pendingDelete, setPendingDelete] = useState<{ id: string; name: string } | null>(null);
  // The opening whose save is under way. A ref and not state, because a second press in the same
  // render must already see it.
  const applying = useRef<number>(undefined);

  const { opening, draft } = editor;
  // Undefined for a new provider, whose draft has no id yet.
  const selectedKey = keys.find(({ id }) => id === draft.id);

  const open = (opened: KeyDraft, editorMode: Editor["editorMode"]) =>
    setEditor((before) => ({ ...nothingSaid, opening: before.opening + 1, draft: opened, editorMode }));

  /** For answers: does nothing when another draft has been opened meanwhile. */
  const changeIfStillOpen = (change: (now: Editor) => Partial<Editor>) =>
    setEditor((now) => (now.opening === opening ? { ...now, ...change(now) } : now));

  // These stay the same while the author types, so that only the changed row of many is drawn anew.
  const edits = useMemo(() => {
    // Works on the state React passes in, not on the draft of a render. That is why the empty
    // dependency list below is right, and why several edits in one batch all take effect.
    const changeDraft = (change: (draft: KeyDraft) => Partial<KeyDraft>) =>
      setEditor((now) => ({ ...now, draft: { ...now.draft, ...change(now.draft) } }));
    return {
      updateDraft: (fields: Partial<KeyDraft>) => changeDraft(() => fields),
      // Rows are addressed by position. The others keep their object identity, and an index beyond
      // the end changes nothing.
      updateModelEntry: (index: number, fields: Partial<ModelEntryDraft>) =>
        changeDraft(({ models }) => ({
          models: models.map((model, at) => (at === index ? { ...model, ...fields } : model)),
        })),
      // The rows behind the removed one move up, so an index taken before the removal then means
      // another row.
      removeModelEntry: (index: number) =>
        changeDraft(({ models }) => ({ models: models.filter((_, at) => at !== index) })),
      dismissNotice: () => setEditor((now) => ({ ...now, notice: null })),
    };
  }, []);

  function rejectApply(message: string) {
    changeIfStillOpen(() => ({ notice: message }));
    useToastStore.getState().showToast(message, "error");
  }

  async function applyDraft() {
    // A second press would enter a new provider twice.
    if (applying.current === opening) return;
    // Taken from the store at the time of the press, not from the last render. With key_001
    // stored, key_002 still named by a task and key_003 by the vision model, the new id is
    // key_004.
    const id = draft.id ?? nextKeyId(namedKeys(store.getState().modelConfig));
    const key = draftToKey(draft, id);
    const refusal = refusalOf(draft, key, t);
    if (refusal) {
      rejectApply(refusal);
      return;
    }
    // Must be set before the first `await`, since a second press can come as soon as this function
    // waits.
    applying.current = opening;
    // Changes the configuration held now, so what other settings have altered meanwhile is kept.
    const isSaved = await saveModelConfiguration(store.getState, (held) => ({
      ...held,
      keys: withKey(held.keys, key),
    }));
    // Another draft may have been opened and applied during the wait; its mark must not be cleared
    // by this save.
    if (applying.current === opening) applying.current = undefined;
    changeIfStillOpen((now) => {
      // The toast was already shown by the save, so only the notice is set here. The draft stays
      // as typed and can be applied again.
      if (!isSaved) return { notice: t("settings.modelSaveRejected") };
      // What was typed during the save is not applied yet.
      const applied = now.draft === draft ? keyToDraft(key) : { ...now.draft, id };
      return { draft: applied, editorMode: "editing", notice: null };
    });
  }

  // When the save is refused, the pending deletion stays, so the question remains open and can be
  // confirmed again or cancelled.
  async function confirmDelete() {
    if (!pendingDelete) return;
    const { id } = pendingDelete;
    // Only the provider goes. Tasks that name it keep its id, which is why `namedKeys` counts
    // those ids as taken.
    const without = (held: RedactedModelConfig) => ({ ...held, keys: held.keys.filter((key) => key.id !== id) });
    if (!(await saveModelConfiguration(store.getState, without))) return;
    setPendingDelete(null);
    // Closes the editor only if it shows the deleted provider at this moment. The raised count
    // also drops answers still on their way to that draft.
    setEditor((now) =>
      now.draft.id === id
        ? { ...nothingSaid, opening: now.opening + 1, draft: emptyKeyDraft, editorMode: "idle" }
        : now,
    );
  }

  // The command-line agent needs no address. A remote provider needs one, together with a typed
  // key or a stored one.
  async function refreshModels() {
    const isCli = draft.protocol === "antigravity-cli";
    // A provider stored with the command-line protocol does not count as having a key, so
    // switching its draft to a remote protocol requires typing one.
    const hasStoredCredential = selectedKey !== undefined && selectedKey.protocol !== "antigravity-cli";
    if (!isCli && !(draft.baseUrl && (draft.apiKey || hasStoredCredential))) {
      changeIfStillOpen(() => ({ refreshError: t("settings.missingUrlOrKey") }));
      return;
    }
    changeIfStillOpen(() => ({ ...nothingSaid, refreshing: true }));
    const answered = await (isCli ? listCliModels() : listRemoteModels());
    // The answer is a function of the current editor, not a finished state, so what was typed
    // during the request survives the merge.
    changeIfStillOpen((now) => ({ ...answered(now), refreshing: false }));
  }

  async function listRemoteModels(): Promise<(now: Editor) => Partial<Editor>> {
    const request = remoteRequest(draft);
    // Only a request that carries a typed address is checked; one that names a stored provider by
    // id has none.
    if ("baseUrl" in request && !isWebAddress(request.baseUrl)) {
      return () => ({ refreshError: t("errors.addressIncomplete") });
    }
    try {
      const listed = await loadRemoteModels(store.desktop, request);
      return (now) => withModels(now, listed);
    } catch (error) {
      // The log gets the plain message, the editor a text in the author's language.
      logFailure("Model list request failed", errorMessage(error));
      return () => ({ refreshError: errorText(errorMessage(error), t) });
    }
  }

  // Being logged out gives a hint and a missing executable its own message. Any other failure,
  // thrown or answered, ends at the general message on the last line.
  async function listCliModels(): Promise<(now: Editor) => Partial<Editor>> {
    try {
      const answer = await discoverCliModels(store.desktop, { cliExecutable: draft.cliExecutable.trim() });
      if (answer.ok) {
        const found = answer.resolvedExecutable;
        return (now) => {
          // The path found replaces the typed one, unless they differ only in surrounding spaces;
          // then the field is left alone, so that the text does not change under the author's
          // hands.
          const cliExecutable = now.draft.cliExecutable.trim() === found ? now.draft.cliExecutable : found;
          return withModels({ ...now, draft: { ...now.draft, cliExecutable } }, answer.models);
        };
      }
      if (answer.error === "not-logged-in") return () => ({ cliLoginHint: true });
      if (answer.error === "executable-not-found") {
        return () => ({ refreshError: t("settings.cliExecutableNotFound") });
      }
      if (answer.detail) logFailure("CLI model list request failed", answer.detail);
    } catch (error) {
      logFailure("CLI model list request failed", errorMessage(error));
    }
    return () => ({ refreshError: t("settings.cliDiscoveryFailed") });
  }

  // Takes the editor as it is when the answer arrives. The notice counts what was listed, not what
  // was added.
  const withModels = ({ draft: now }: Editor, listed: readonly ListedModel[]): Partial<Editor> => ({
    draft: { ...now, models: mergeDiscoveredModels(now.models, listed) },
    notice: t("settings.modelsRefreshed", { count: listed.length }),
  });

  const logFailure = (message: string, detail: string) =>
    store.getState().appendOutputEntry({ scope: "model", level: "error", message, detail });

  return {
    ...editor,
    ...edits,
    keys,
    dirty: isKeyDirty(draft, selectedKey),
    pendingDelete,
    startNewKey: () => open(emptyKeyDraft, "creating"),
    selectKey: (key: ProviderKey) => open(keyToDraft(key), "editing"),
    applyDraft,
    // The name is copied now, so the question can show it without looking the provider up again.
    // An unknown id gives an empty name.
    requestDelete: (id: string) => setPendingDelete({ id, name: keys.find((key) => key.id === id)?.name ?? "" }),
    cancelDelete: () => setPendingDelete(null),
    confirmDelete,
    refreshModels,
  };
}

export type ModelLibrary = ReturnType<typeof useModelLibrary>;

/** Whatever is still named somewhere keeps its id: a new provider would take over the work of a deleted one. */
function namedKeys({ keys, taskModels = {}, embeddingModel, rerankModel, visionModel }: RedactedModelConfig) {
  // A task names a model of its own and may name fallbacks, and each of them can point to another
  // provider.
  const slots = Object.values(taskModels);
  const named = [
    ...slots,
    ...slots.flatMap(({ fallbacks = [] }) => fallbacks),
    embeddingModel,
    rerankModel,
    visionModel,
  ];
  // An unset reference adds nothing. An id may occur twice, as a stored provider and as a named
  // one.
  return [...keys, ...named.flatMap((ref) => (ref ? { id: ref.keyId } : []))];
}

/**
 * The first thing found is the only one told. An empty address is refused like an incomplete one;
 * only a key without the field skips that check.
 */
function refusalOf(draft: KeyDraft, key: ProviderKey, t: Lookup): string | undefined {
  if (key.protocol === "antigravity-cli" && !key.cliExecutable) return t("settings.cliExecutableMissing");
  if (key.baseUrl !== undefined && !isWebAddress(key.baseUrl)) return t("errors.addressIncomplete");
  const issue = findKeyDraftIssue(draft);
  if (issue) return t(issue.key, issue.values);
  return key.models.length === 0 ? t("settings.noModelsWarning") : undefined;
}

/**
 * A known id is replaced in its place, so the list keeps its order; a new one goes to the end.
 */
const withKey = (keys: readonly ProviderKey[], key: ProviderKey): ProviderKey[] =>
  keys.some(({ id }) => id === key.id) ? keys.map((held) => (held.id === key.id ? key : held)) : [...keys, key];

/** A stored credential is never sent to an address that is only being typed. */
function remoteRequest(draft: KeyDraft) {
  // Nothing typed goes along here, neither address nor headers: the id alone says which stored
  // provider is meant.
  if (draft.id && !draft.apiKey) return { keyId: draft.id };
  const customHeaders = draftCustomHeadersRecord(draft);
  return {
    protocol: draft.protocol as Exclude<KeyDraft["protocol"], "antigravity-cli">,
    apiKey: draft.apiKey,
    baseUrl: draft.baseUrl,
    ...(customHeaders && { customHeaders }),
    ...(draft.verifySsl && { verifySsl: true }),
  };
}

/*
 * Edits the free details of a card as rows of key and value. The hook keeps the rows in state for
 * drawing and in a ref for committing, so a commit right after an edit sees it without waiting for
 * a render. A commit builds the record from the rows and reports it only if its JSON differs from
 * what was last taken or given. That same comparison decides whether incoming details replace the
 * rows, so typing survives the form being drawn again.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button";
import { TYPING_PAUSE_MS } from "../../kit/committed-field";
import { IconButton } from "../../kit/icon-button";
import { TextArea } from "../../kit/text-area";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { registerEditorContentFlush } from "../../store/file-tabs/editor-flush";
import { createLatestFlush } from "../../store/use-latest-flush";
import type { CardRecord } from "../card-paths";
import styles from "./card-form.module.css";
import { type DetailsRow, detailsOf, detailsRows, isDuplicate, withSavedKeys } from "./details-rows";

interface DetailsTableProps {
  /** As stored. */
  details: unknown;
  onCommit: (details: CardRecord) => void;
  disabled: boolean;
  t: Lookup;
}

/** Keys and values that the author makes up. They are stored when a field is left, and a value also while it is typed. */
export function DetailsTable({ details, onCommit, disabled, t }: DetailsTableProps) {
  const { rows, edit, commit, commitSoon } = useDetailsRows(details, onCommit);
  // The row is found by identity, so it has to come from the `rows` of this render.
  const change = (row: DetailsRow, changed: Partial<DetailsRow>) =>
    edit(rows.map((each) => (each === row ? { ...each, ...changed } : each)));
  // A new row gets the highest id plus one: after 0, 1 and 3 comes 4, and the -1 makes the first
  // row of an empty table 0. Adding it commits nothing, as it has no key yet.
  return (
    <>
      {rows.map((row, at) => {
        const index = at + 1;
        const duplicate = isDuplicate(rows, at) ? t("settingPage.kvDuplicateKey") : undefined;
        return (
          <div key={row.id} className={styles.detail}>
            <div>
              <TextInput
                aria-label={t("settingPage.kvKeyAria", { index })}
                aria-invalid={duplicate !== undefined}
                value={row.key}
                onValueChange={(key) => change(row, { key })}
                onBlur={commit}
                disabled={disabled}
              />
              {duplicate && <p role="status">{duplicate}</p>}
            </div>
            <TextArea
              aria-label={t("settingPage.kvValueAria", { index })}
              rows={1}
              value={row.text}
              onValueChange={(text) => {
                // The edit comes first, since the delayed commit reads the rows that it leaves in
                // the ref.
                change(row, { text });
                commitSoon();
              }}
              onBlur={commit}
              disabled={disabled}
            />
            <IconButton
              large
              icon="close"
              label={t("settingPage.kvDeleteAria", { index })}
              disabled={disabled}
              onClick={() => {
                // Deleting is stored at once. `edit` updates the ref immediately, so `commit`
                // already works without this row.
                edit(rows.filter((each) => each !== row));
                commit();
              }}
            />
          </div>
        );
      })}
      <Button
        quiet
        small
        disabled={disabled}
        onClick={() => edit([...rows, { id: Math.max(-1, ...rows.map(({ id }) => id)) + 1, key: "", text: "" }])}
      >
        {t("settingPage.kvAddRow")}
      </Button>
    </>
  );
}

/** The rows are made anew only when what is stored differs from what they last took or gave. */
function useDetailsRows(details: unknown, onCommit: (details: CardRecord) => void) {
  // The stored details take the same way through rows and back as a commit does, so the two JSON
  // texts can be compared.
  const stored = JSON.stringify(detailsOf(detailsRows(details)));
  const [rows, setRows] = useState(() => detailsRows(details));
  // `synced` is the JSON of the record last taken from outside or given to `onCommit`. Holding all
  // three in a ref lets `commit` stay the same function across renders and still see the newest
  // values.
  const latest = useRef({ rows, synced: stored, onCommit });

  // Rows must be changed through here, so that ref and state do not drift apart.
  const edit = useCallback((edited: DetailsRow[]) => {
    latest.current.rows = edited;
    setRows(edited);
  }, []);
  const commit = useCallback(() => {
    const { rows, synced, onCommit } = latest.current;
    const built = detailsOf(rows);
    const content = JSON.stringify(built);
    // A blank new row or a repeated key changes nothing in the record, so leaving such a field
    // saves nothing.
    if (content === synced) return;
    // Set before reporting: when the parent hands the record back it equals `synced`, and the rows
    // with their ids and half-typed texts stay.
    latest.current.synced = content;
    // Remembers the keys now stored. If 台阶 was saved as 石阶 and the key is then cleared, the entry
    // stays under 石阶.
    edit(withSavedKeys(rows));
    onCommit(built);
  }, [edit]);

  // Made once by the state initialiser, so that a render does not lose a pending commit. It may
  // hold on to the first `commit`, which never changes.
  const [typed] = useState(() => createLatestFlush<true>(() => commit(), TYPING_PAUSE_MS));

  useLayoutEffect(() => {
    latest.current.onCommit = onCommit;
  });
  useLayoutEffect(() => {
    // Details that differ from `synced` were changed elsewhere, and they replace the rows along
    // with whatever was not committed yet.
    if (stored === latest.current.synced) return;
    latest.current.synced = stored;
    edit(detailsRows(details));
  }, [stored, details, edit]);
  // Registered so that a flush from outside can store what is typed while the cursor is still in a
  // field. On unmount the waiting commit is dropped and made directly instead, so the last words
  // are not lost.
  useEffect(() => {
    const unregister = registerEditorContentFlush(commit);
    return () => {
      unregister();
      typed.drop();
      commit();
    };
  }, [commit, typed]);
  // The `true` is a mere signal; the commit takes its rows from the ref.
  return { rows, edit, commit, commitSoon: () => typed.hold(true) };
}

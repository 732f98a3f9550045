/*
 * Shows what the run has understood and lets the author confirm it, edit it as JSON or cancel. The
 * JSON draft decides the mode: while it is undefined the card only displays the given intent,
 * otherwise a text area holds the draft. Confirming a draft sends it through parsing and a schema
 * check, and only an intent that passes reaches the caller. A refusal appears at the field and
 * leaves the draft as typed.
 */
import { errorMessage, type RevisionIntent, revisionIntentSchema } from "@tessary/shared-contracts";
import { useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Field } from "../../kit/field";
import { TextArea } from "../../kit/text-area";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import type { RevisionIntentConfirmCardProps } from "./card-props";
import styles from "./revision-intent-card.module.css";

/** What the run has understood of the author's wish, before a word is rewritten. It can be corrected as JSON. */
export function RevisionIntentConfirmCard(props: RevisionIntentConfirmCardProps) {
  const { compiledIntent, inFlight, onConfirm, onCancel } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  /** Undefined while the intent is only read. */
  const [json, setJson] = useState<string>();
  // The reason why the last confirmed draft was refused, already in readable form. It is set only
  // by confirming, not while typing.
  const [error, setError] = useState<string>();
  // Compared with undefined and not tested for truth, because an emptied text area holds "" and
  // must stay open for the author to type again.
  const isEditing = json !== undefined;
  // The list is drawn from the intent as it was given, so changes in the text area do not show up
  // there.
  const { change, lockedItems, rationale, provenance } = compiledIntent;

  // Serves typing, opening and leaving alike. Passing undefined drops the draft, so the next
  // opening starts again from the given intent.
  const edit = (text: string | undefined) => {
    setJson(text);
    // The refusal spoke of the earlier text and would mislead beside the changed one.
    setError(undefined);
  };
  const confirm = () => {
    // Outside the editor the given intent is handed on as the same object, with no round trip
    // through JSON and the schema.
    const { intent, error: refusal } = isEditing ? readIntent(json) : { intent: compiledIntent };
    if (intent) onConfirm(intent);
    else setError(refusal);
  };

  return (
    <section className={styles.intent} aria-label={t("agent.intentCardTitle")}>
      <h3>{t("agent.intentCardTitle")}</h3>
      <dl>
        <dt>{t("agent.intentChangeLabel")}</dt>
        <dd>
          <p>{change.summary}</p>
          {change.details && change.details.length > 0 && (
            <ul>
              {change.details.map((detail, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two of them may read the same
                <li key={at}>{detail}</li>
              ))}
            </ul>
          )}
        </dd>
        <dt>{t("agent.intentLockedLabel")}</dt>
        <dd>
          {lockedItems.length === 0 && <p className={styles.none}>{t("agent.intentNoLocked")}</p>}
          {lockedItems.map(({ field, authority, evidence }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two of them may read the same
            <p key={at}>
              {authority === "hard" ? (
                <Badge tone="danger">{t("agent.intentHardLock")}</Badge>
              ) : (
                <Badge tone="warning">{t("agent.intentSoftLock")}</Badge>
              )}{" "}
              {field} {evidence && <small>{evidence}</small>}
            </p>
          ))}
        </dd>
        <dt>{t("agent.intentRationaleLabel")}</dt>
        <dd>{rationale.note}</dd>
        <dt>{t("agent.intentProvenanceLabel")}</dt>
        <dd>
          <p>
            <Badge tone="danger">{t("agent.intentHardTag")}</Badge> {provenance.rawUserInstruction}
          </p>
          <p>
            <Badge tone="warning">{t("agent.intentSoftTag")}</Badge> {provenance.compilerNote}
          </p>
        </dd>
      </dl>
      {isEditing && (
        <Field
          label={t("agent.intentEditJson")}
          error={error !== undefined && t("agent.intentEditParseFailed", { error })}
          disabled={inFlight}
        >
          <TextArea className={styles.json} rows={10} spellCheck={false} value={json} onValueChange={edit} />
        </Field>
      )}
      <footer>
        <Button primary disabled={inFlight} onClick={confirm}>
          {t("agent.intentConfirmRedo")}
        </Button>
        <Button
          disabled={inFlight}
          onClick={() => edit(isEditing ? undefined : JSON.stringify(compiledIntent, null, 2))}
        >
          {t(isEditing ? "agent.intentExitEdit" : "agent.intentRevise")}
        </Button>
        <Button quiet disabled={inFlight} onClick={onCancel}>
          {t("agent.cancel")}
        </Button>
      </footer>
    </section>
  );
}

function readIntent(json: string): { intent?: RevisionIntent; error?: string } {
  // Kept unknown so that nothing typed by hand can pass as an intent before the schema has
  // accepted it.
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch (error) {
    // Malformed text, an empty one included, makes JSON.parse throw. The message is returned so
    // that the caller treats it like a schema refusal.
    return { error: errorMessage(error) };
  }
  const { data, error } = revisionIntentSchema.safeParse(value);
  if (data) return { intent: data };
  // Names each issue by its path: one at ["change", "summary"] with the message "Required" reads
  // "change.summary: Required". Several are joined with "; ".
  return { error: error?.issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ") };
}

/*
 * Lets the author choose a document parser and its address, and test the one that is stored. Edits
 * go out through `onChange` as partial forms, while the test result lives here together with the
 * configuration it belongs to. A result is shown only while that configuration is still the stored
 * one and nothing in this section has been edited since the test.
 */
import type { DocParserConfig, DocParserProbe } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Field } from "../../kit/field";
import { FormGrid } from "../../kit/form";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { createLatestRequest } from "../../store/latest-request";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { ProbeLine } from "./probe-line";
import type { FormSectionProps, ResearchForm } from "./research-form";
import styles from "./research-page.module.css";
import { probeDocParserEndpoint } from "./research-requests";

interface DocumentParserSectionProps extends FormSectionProps {
  /** What a test tries. */
  stored: DocParserConfig;
}

export function DocumentParserSection({ form, onChange, stored, t }: DocumentParserSectionProps) {
  const [probe, setProbe] = useState<{ of: DocParserConfig; result: DocParserProbe | "probing" } | null>(null);
  // Passed as an initializer, so one tracker is made for the life of the component and all tests
  // share it.
  const [probes] = useState(createLatestRequest);
  // Compared by identity: once `stored` is replaced by another object, the old result disappears
  // without any reset, and so does the busy state of the button.
  const result = probe?.of === stored ? probe.result : null;
  const isProbing = result === "probing";

  const test = () =>
    probes.restart("", async (isNewest) => {
      // `stored` is the object seen at the press. If it is replaced during the test, the reply is
      // still filed under the old one and stays hidden.
      setProbe({ of: stored, result: "probing" });
      const reply = await probeDocParserEndpoint(useAppStore.desktop);
      // Stands in when no reply comes back at all, so that the author sees a failure with a reason
      // instead of nothing.
      const unavailable = { ok: false, detail: t("researchSettings.docProbeUnavailable") };
      if (isNewest()) setProbe({ of: stored, result: reply ?? unavailable });
    });

  /** What was found out about the former endpoint says nothing about another one. */
  function change(fields: Partial<ResearchForm>) {
    // Typing does not alter `stored`, so the comparison above would let a late reply through. The
    // running test has to be superseded as well as the shown result cleared.
    probes.supersede();
    setProbe(null);
    onChange(fields);
  }

  // The hint on the button appears just while no parser is chosen, which is also when the button
  // is disabled. The address field is hidden then, too.
  return (
    <section className={styles.section}>
      <SettingsHeader
        title={t("researchSettings.docTitle")}
        subtitle={t("researchSettings.docSubtitle")}
        actions={
          <Tooltip label={!form.docType && t("researchSettings.docProbeNeedsSaveHint")} placement="bottom">
            <span>
              <Button icon="link" busy={isProbing} disabled={!form.docType} onClick={() => void test()}>
                {t(isProbing ? "researchSettings.docTesting" : "researchSettings.docTest")}
              </Button>
            </span>
          </Tooltip>
        }
      />
      <FormGrid>
        <Field label={t("researchSettings.docType")}>
          <Select
            value={form.docType}
            onValueChange={(docType) => change({ docType })}
            options={[
              { value: "", label: t("researchSettings.docTypeNone") },
              { value: "mineru", label: t("researchSettings.docTypeMineru") },
              { value: "docling", label: t("researchSettings.docTypeDocling") },
              { value: "custom", label: t("researchSettings.docTypeCustom") },
            ]}
          />
        </Field>
        {form.docType && (
          <Field label={t("researchSettings.docBaseUrlLabel")}>
            <TextInput
              value={form.docBaseUrl}
              onValueChange={(docBaseUrl) => change({ docBaseUrl })}
              placeholder="http://127.0.0.1:8000"
              spellCheck={false}
            />
          </Field>
        )}
      </FormGrid>
      {result && result !== "probing" && <ProbeLine ok={result.ok}>{probeText(result, t)}</ProbeLine>}
      <p className={styles.note}>{t("researchSettings.docMineruNote")}</p>
    </section>
  );
}

/**
 * A failure without a reason, or with an empty one, gets the general text.
 */
function probeText({ ok, detail }: DocParserProbe, t: Lookup): string {
  if (ok) return t("researchSettings.docProbeOk");
  return detail ? t("researchSettings.docProbeFailWith", { reason: detail }) : t("researchSettings.docProbeFail");
}

/*
 * Lists the built-in wiki sites for reading and lets the author add, edit and delete sites of
 * their own. The own sites live in the page's draft: each edit builds a new list from the rendered
 * one and hands it over whole, and the page stores it with its next save. Rows are addressed by
 * their place in the list, as their ids may be empty or equal while they are being typed.
 */
import { type ResearchConfigView, type WikiSiteOverride, wikiSearchKindSchema } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import { IconButton } from "../../kit/icon-button";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import { SettingsHeader } from "../controls/settings-header";
import type { FormSectionProps } from "./research-form";
import styles from "./research-page.module.css";

/**
 * One object serves every added row, which works because edits copy a row and never change it in
 * place. A row left like this does not block saving: none of its three texts is filled, so it does
 * not count as partial, and it is dropped for want of an id. With only a name typed, one of three
 * is filled and the save is refused.
 */
const BLANK_SITE: WikiSiteOverride = { id: "", name: "", apiBaseUrl: "", searchKind: "opensearch" };

interface WikiSectionProps extends FormSectionProps {
  /** The built-in sites, which cannot be changed. */
  presets: ResearchConfigView["wikiPresets"];
}

export function WikiSection({ form: { wikiSites }, onChange, presets, t }: WikiSectionProps) {
  // Patches the row at one place and keeps the other objects as they are: with index 1 of three
  // rows, the second is copied with the patch laid over it, and the first and third pass through.
  const updateWikiSite = (index: number, patch: Partial<WikiSiteOverride>) =>
    onChange({ wikiSites: wikiSites.map((site, at) => (at === index ? { ...site, ...patch } : site)) });
  // Taken from the schema, so a kind added there is offered here by itself, but needs a text of
  // its own under `researchSettings.wikiKind_`.
  const kinds = wikiSearchKindSchema.options.map((kind) => ({
    value: kind,
    label: t(`researchSettings.wikiKind_${kind}`),
  }));
  // Deleting moves the later rows up by one place, and with it their React keys. The fields still
  // show the right texts, since each takes its value from the list.
  return (
    <section className={styles.section}>
      <SettingsHeader
        title={t("researchSettings.wikiTitle")}
        subtitle={t("researchSettings.wikiSubtitle")}
        actions={
          <Button icon="add" onClick={() => onChange({ wikiSites: [...wikiSites, BLANK_SITE] })}>
            {t("researchSettings.wikiAdd")}
          </Button>
        }
      />
      <h3>{t("researchSettings.wikiPresetsTitle")}</h3>
      <ul className={styles.presets}>
        {presets.map(({ id, name, apiBaseUrl, searchKind }) => (
          <li key={id}>
            <span>{name}</span>
            <span>{apiBaseUrl}</span>
            <span>{t(`researchSettings.wikiKind_${searchKind}`)}</span>
          </li>
        ))}
      </ul>
      <h3>{t("researchSettings.wikiCustomTitle")}</h3>
      {wikiSites.length === 0 && <p className={styles.note}>{t("researchSettings.wikiEmpty")}</p>}
      {wikiSites.map((site, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the ids are being typed, and the rows hold nothing themselves
        <div key={index} className={styles.site}>
          <TextInput
            aria-label={t("researchSettings.wikiId")}
            placeholder={t("researchSettings.wikiId")}
            value={site.id}
            onValueChange={(id) => updateWikiSite(index, { id })}
            spellCheck={false}
          />
          <TextInput
            aria-label={t("researchSettings.wikiName")}
            placeholder={t("researchSettings.wikiName")}
            value={site.name}
            onValueChange={(name) => updateWikiSite(index, { name })}
          />
          <TextInput
            aria-label={t("researchSettings.wikiUrl")}
            placeholder="https://wiki.example.org"
            value={site.apiBaseUrl}
            onValueChange={(apiBaseUrl) => updateWikiSite(index, { apiBaseUrl })}
            spellCheck={false}
          />
          <Select
            aria-label={t("researchSettings.wikiSearchKind")}
            value={site.searchKind}
            onValueChange={(searchKind) => updateWikiSite(index, { searchKind })}
            options={kinds}
          />
          <IconButton
            icon="delete"
            label={t("researchSettings.wikiDelete")}
            onClick={() => onChange({ wikiSites: wikiSites.toSpliced(index, 1) })}
          />
        </div>
      ))}
      <p className={styles.note}>{t("researchSettings.wikiHint")}</p>
    </section>
  );
}

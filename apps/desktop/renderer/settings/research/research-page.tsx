/*
 * Loads the stored research settings, lets the sections edit one draft of them, and writes that
 * draft back as a whole. The outer component fetches once and shows a loading line or an alert
 * until there is a view; the inner one is then mounted with it and seeds the draft a single time.
 * Saving checks the draft, sends it, puts the sent keys back to "keep", and fetches again, so that
 * the sections learn what is stored now.
 */
import { errorMessage, type ResearchConfigView } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { DocumentParserSection } from "./document-parser-section";
import { ProxySection } from "./proxy-section";
import { findFormIssue, formToSave, KEEPS_KEY, type ResearchForm, seedDraft } from "./research-form";
import styles from "./research-page.module.css";
import { fetchResearchConfig, saveResearchConfig } from "./research-requests";
import { SearchSection } from "./search-section";
import { VisionSection } from "./vision-section";
import { WikiSection } from "./wiki-section";

/** What research may use. The page is saved as a whole, but for the vision model, which belongs to the models. */
export function ResearchSettingsPage({ t }: { t: Lookup }) {
  const [loaded, setLoaded] = useState<ResearchConfigView | "failed">();
  useEffect(() => {
    let isShown = true;
    // An answer that comes after the page was left is dropped. A missing view becomes "failed",
    // since undefined already stands for still loading.
    void fetchResearchConfig(useAppStore.desktop).then((view) => isShown && setLoaded(view ?? "failed"));
    return () => {
      isShown = false;
    };
  }, []);

  if (!loaded) return <p className={styles.loading}>{t("researchSettings.loading")}</p>;
  if (loaded === "failed") return <p role="alert">{t("researchSettings.loadFailed")}</p>;
  return <LoadedPage loaded={loaded} onReload={setLoaded} t={t} />;
}

interface LoadedPageProps {
  loaded: ResearchConfigView;
  onReload: (view: ResearchConfigView) => void;
  t: Lookup;
}

function LoadedPage({ loaded, onReload, t }: LoadedPageProps) {
  // Seeded on mount only: a later reload changes `loaded` but not the draft, so what was typed
  // during a save survives it.
  const [form, setForm] = useState(() => seedDraft(loaded));
  const [isSaving, setSaving] = useState(false);
  const { showToast } = useToastStore.getState();
  // Merges into the newest form, not the rendered one, so changes of different fields before the
  // next render all hold.
  const section = { form, onChange: (fields: Partial<ResearchForm>) => setForm((now) => ({ ...now, ...fields })), t };

  async function save() {
    const issue = findFormIssue(form);
    if (issue) {
      showToast(t(...issue), "error");
      return;
    }
    setSaving(true);
    try {
      await saveResearchConfig(useAppStore.desktop, formToSave(form, loaded));
      // `form` is still the draft that was sent, while `now` may have moved on. This comes before
      // the fetch, so that sent keys are not sent again even if the fetch brings no view.
      setForm((now) => ({ ...now, keys: withoutSaved(now.keys, form.keys) }));
      const view = await fetchResearchConfig(useAppStore.desktop);
      if (view) onReload(view);
      showToast(t("researchSettings.saved"), "success");
    } catch (error) {
      showToast(t("researchSettings.saveFailed", { reason: errorMessage(error) }), "error");
    }
    // Reached after a failure too, as the error ends in the toast above.
    setSaving(false);
  }

  return (
    <>
      <SettingsHeader
        title={t("settings.research")}
        subtitle={t("researchSettings.pageSubtitle")}
        actions={
          <Button primary icon="save" busy={isSaving} onClick={() => void save()}>
            {t(isSaving ? "researchSettings.saving" : "researchSettings.save")}
          </Button>
        }
      />
      <SearchSection {...section} stored={loaded.search} />
      <ProxySection {...section} />
      <DocumentParserSection {...section} stored={loaded.docParser} />
      <VisionSection t={t} />
      <WikiSection {...section} presets={loaded.wikiPresets} />
    </>
  );
}

/** A key that was typed while the save was under way is not saved yet. */
function withoutSaved(now: ResearchForm["keys"], saved: ResearchForm["keys"]): ResearchForm["keys"] {
  // Compared by identity, not by text. If "abc" was sent and "abcd" typed meanwhile, the intents
  // are two objects, and "abcd" stays for the next save.
  return {
    tavily: now.tavily === saved.tavily ? KEEPS_KEY : now.tavily,
    bocha: now.bocha === saved.bocha ? KEEPS_KEY : now.bocha,
    anysearch: now.anysearch === saved.anysearch ? KEEPS_KEY : now.anysearch,
  };
}

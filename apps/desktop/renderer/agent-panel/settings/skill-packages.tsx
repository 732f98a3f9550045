/*
 * Lists the skill packages from the app store, each with a switch for the whole package and, once
 * unfolded, one for each of its skills. Which package is unfolded is local state of the list; what
 * is enabled belongs to the store. A switch calls a store action through `settled`, which logs a
 * refusal, and moves only when the store's entry changes.
 */
import { errorMessage, type SkillPackageEntry } from "@tessary/shared-contracts";
import { useState } from "react";
import { Fold } from "../../kit/fold";
import { Switch } from "../../kit/switch";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./skill-packages.module.css";

/** The author's skill packages. One at a time shows its skills. */
export function SkillPackages() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const packages = useAppStore((state) => state.skillPackages);
  // Packages already in the store stay visible during a reading; the note that there are none
  // waits until it has ended.
  const isLoading = useAppStore((state) => state.skillPackagesLoading);
  // The name of the open package, or undefined when all are folded. With A open, a press on B
  // stores B and thereby folds A; a second press on B stores undefined. Names also serve as keys,
  // so they must differ.
  const [unfolded, setUnfolded] = useState<string>();
  return (
    <>
      {isLoading && (
        <p role="status" className={styles.loading}>
          {t("agent.loading")}
        </p>
      )}
      {!isLoading && packages.length === 0 && <p>{t("agent.noSkillPackages")}</p>}
      {packages.map((entry) => (
        <SkillPackage
          key={entry.name}
          entry={entry}
          isOpen={entry.name === unfolded}
          onToggle={() => setUnfolded(entry.name === unfolded ? undefined : entry.name)}
        />
      ))}
    </>
  );
}

interface SkillPackageProps {
  entry: SkillPackageEntry;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * The number beside the name counts all skills, switched off or not. While the package is off, the
 * switches of its skills are disabled but still show each skill's own setting.
 */
function SkillPackage({ entry: { name, path, enabled, skills }, isOpen, onToggle }: SkillPackageProps) {
  const { toggleSkillPackage, toggleSkill } = useAppStore.getState();
  return (
    <div className={styles.package}>
      <div className={styles.head}>
        <Fold open={isOpen} onToggle={onToggle} className={styles.name}>
          <span>{name}</span>
          <small>{skills.length}</small>
        </Fold>
        <Switch
          aria-label={name}
          checked={enabled}
          onCheckedChange={(isOn) => void settled(toggleSkillPackage(name, isOn))}
        />
      </div>
      {isOpen && (
        <ul className={styles.skills}>
          {skills.map((skill) => (
            <li key={skill.name}>
              <div>
                <span>{skill.name}</span>
                {skill.description && <p>{skill.description}</p>}
              </div>
              <Switch
                className={styles.small}
                aria-label={skill.name}
                checked={skill.enabled}
                disabled={!enabled}
                onCheckedChange={(isOn) => void settled(toggleSkill(name, skill.name, isOn))}
              />
            </li>
          ))}
        </ul>
      )}
      <p className={styles.path}>{path}</p>
    </div>
  );
}

/** The switch shows what the main process has kept: after a refusal it simply stays as it was. */
const settled = (change: Promise<void>) => change.catch((error) => console.warn("[skills]", errorMessage(error)));

/*
 * Draws the cover of the open project as a book that can be clicked to choose another picture. The
 * path comes from the store, while a local counter goes into the image address as ?v=, so that a
 * new picture under the same path is fetched again. Choosing and storing are left to changeCover.
 */
import { localFileAddress } from "@tessary/shared-contracts";
import { useState } from "react";
import { Book } from "../kit/book";
import { Icon } from "../kit/icon";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { changeCover } from "./change-cover";
import styles from "./overview.module.css";

export function Cover() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const path = useAppStore((state) => state.currentProject?.coverImage);
  /** A new picture can have the address of the old one. */
  const [changes, setChanges] = useState(0);
  const label = t(path ? "overview.changeCover" : "overview.setCover");
  // A cancelled or failed pick answers false and leaves the counter as it was.
  const pickCover = async () => {
    if (await changeCover(useAppStore)) setChanges((count) => count + 1);
  };
  return (
    <div className={styles.cover}>
      <Tooltip label={label} placement="bottom">
        <Book
          cover={path && `${localFileAddress(path)}?v=${changes}`}
          icon="add_photo_alternate"
          free={!path}
          aria-label={label}
          onClick={() => void pickCover()}
        />
      </Tooltip>
      {path && <Icon name="photo_camera" className={styles.camera} />}
    </div>
  );
}

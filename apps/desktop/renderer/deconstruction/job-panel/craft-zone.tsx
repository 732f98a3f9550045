/*
 * Tells how many craft cards a material has yielded and leads to them. The cards are counted once
 * the job is done, by a request of this component's own. Until a count has come, the zone shows
 * its empty text and no button.
 */
import type { DeconJobStatus } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { craftRequests } from "../../store/craft/craft-requests";
import { useAppStore } from "../../store/use-app-store";
import styles from "./job-panel.module.css";

interface CraftZoneProps {
  status: DeconJobStatus;
  materialId: string | null;
  t: Lookup;
}

/** The craft cards that the book has yielded, and the way to judge them. */
export function CraftZone({ status, materialId, t }: CraftZoneProps) {
  // Null holds the request back. When the job becomes done, the argument changes from null to the
  // id, and that change sets off the count.
  const count = useCardCount(status === "done" ? materialId : null);
  function openCards() {
    if (materialId === null) return;
    useAppStore.getState().openCraftForMaterial(materialId);
    useAppStore.getState().setActivePage("craft");
  }
  return (
    <section className={styles.craft}>
      <h3>{t("decon.output.craftZoneTitle")}</h3>
      {count === null ? (
        <p className={styles.faint}>{t("decon.output.craftZoneEmpty")}</p>
      ) : (
        <>
          <Badge>{t("decon.output.craftZoneCount", { count })}</Badge>
          <Button small onClick={openCards}>
            {t("decon.output.craftZoneJump")}
          </Button>
        </>
      )}
    </section>
  );
}

/** Null until they are counted. */
function useCardCount(materialId: string | null): number | null {
  // Kept together with its material, so that a count can be told from one that belongs to another
  // material.
  const [counted, setCounted] = useState<{ materialId: string; count: number }>();
  useEffect(() => {
    if (materialId === null) return;
    // Cleared by the cleanup below, so a reply that comes after the material has changed or the
    // zone has gone is dropped.
    let isWanted = true;
    craftRequests(useAppStore.desktop)
      .listCraftCards({ materialId })
      .then(({ length: count }) => isWanted && setCounted({ materialId, count }))
      .catch((reason) => console.warn("[craft-zone] cards of a material:", reason));
    return () => {
      isWanted = false;
      setCounted(undefined);
    };
  }, [materialId]);
  // Right after a change of material, one render still holds the old count, as effects run later;
  // comparing the ids hides it. A count of 0 is a number and not null, so it is shown with the
  // button.
  return counted && counted.materialId === materialId ? counted.count : null;
}

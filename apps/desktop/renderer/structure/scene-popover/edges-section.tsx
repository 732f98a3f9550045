/*
 * Lists the edges that touch one scene and lets the author remove them or add one that leaves it.
 * The rows are derived from the graph in the props, so a removal or addition sent through
 * applyActions shows once a changed graph comes back. Local state holds just the unfinished new
 * edge, its target and type, until the button is pressed.
 */
import type { SceneEdge, SceneEdgeType, SceneNode } from "@tessary/shared-contracts";
import { useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { IconButton } from "../../kit/icon-button";
import { Select } from "../../kit/select";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { buildAddEdgeAction } from "../../store/scene-graph/scene-edits";
import { useAppStore } from "../../store/use-app-store";
import { applyActions, readEditableGraph } from "../scene-graph-edit";
import type { SceneSectionProps } from "./form";
import styles from "./form.module.css";
import { SceneSelect } from "./scene-select";
import { Section } from "./section";

const EDGE_TYPES = ["CAUSAL", "SUSPENSE"] as const satisfies SceneEdgeType[];
const EDGE_TYPE_LABEL_KEY: Readonly<Record<string, string>> = {
  CAUSAL: "structure.drawer.edgeTypeCausal",
  SUSPENSE: "structure.drawer.edgeTypeSuspense",
};

const edgeTypeLabel = (type: string, t: Lookup): string => {
  // The table is typed with plain string keys, so a type without an entry gives undefined here and
  // is shown under its raw name instead of an empty badge.
  const key = EDGE_TYPE_LABEL_KEY[type];
  return key ? t(key) : type;
};

/** What leads to the scene, and what it leads to. */
export function EdgesSection({ scene, graph: { nodes, edges } }: SceneSectionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const nameOf = (sceneId: string) => nodes.find(({ id }) => id === sceneId)?.title || sceneId;
  const drawEdge = (direction: "edgeIncoming" | "edgeOutgoing", { id, type }: SceneEdge, otherId: string) => (
    <li key={`${direction} ${id}`}>
      <small>{t(`structure.drawer.${direction}`)}</small>
      <span title={nameOf(otherId)}>{nameOf(otherId)}</span>
      <Badge>{edgeTypeLabel(type, t)}</Badge>
      <IconButton
        icon="close"
        label={t("structure.drawer.removeEdge")}
        onClick={() => applyActions([{ op: "remove_edge", id }])}
      />
    </li>
  );
  // An edge from the scene to itself passes both filters and gives two rows. That is why the key
  // in drawEdge holds the direction beside the edge id.
  const rows = [
    ...edges.filter(({ to }) => to === scene.id).map((edge) => drawEdge("edgeIncoming", edge, edge.from)),
    ...edges.filter(({ from }) => from === scene.id).map((edge) => drawEdge("edgeOutgoing", edge, edge.to)),
  ];
  return (
    <Section name="edges" badges={["mech"]}>
      {rows.length > 0 ? (
        <ul className={styles.edges}>{rows}</ul>
      ) : (
        <p className={styles.none}>{t("structure.drawer.noEdges")}</p>
      )}
      {nodes.length > 1 && <NewEdge sceneId={scene.id} nodes={nodes} edges={edges} />}
    </Section>
  );
}

interface NewEdgeProps {
  sceneId: string;
  nodes: readonly SceneNode[];
  edges: readonly SceneEdge[];
}

function NewEdge({ sceneId, nodes, edges }: NewEdgeProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [target, setTarget] = useState("");
  const [type, setType] = useState<SceneEdgeType>("CAUSAL");
  // Compares the two ends and the direction, not the type: with a CAUSAL edge from A to B, a
  // SUSPENSE edge from A to B is blocked as well, while one from B to A can still be added.
  const isKnown = edges.some(({ from, to }) => from === sceneId && to === target);
  const connect = () => {
    // Reads the graph at the moment of the click, not the one this render was given. Without a
    // graph or an action nothing is applied, but the two fields are reset all the same.
    const graph = readEditableGraph();
    const action = graph && buildAddEdgeAction(graph, sceneId, target, type);
    if (action) applyActions([action]);
    setTarget("");
    setType("CAUSAL");
  };
  return (
    <div className={styles.newEdge}>
      <SceneSelect
        value={target}
        onValueChange={setTarget}
        scenes={nodes}
        exceptId={sceneId}
        placeholder={t("structure.drawer.edgeToPlaceholder")}
        aria-label={t("structure.drawer.edgeTo")}
      />
      <Select
        value={type}
        options={EDGE_TYPES.map((each) => ({ value: each, label: edgeTypeLabel(each, t) }))}
        onValueChange={setType}
        aria-label={t("structure.drawer.edgeType")}
      />
      <Button disabled={target === "" || isKnown} onClick={connect}>
        {t("structure.drawer.addEdge")}
      </Button>
    </div>
  );
}

import type { SceneNode } from "@tessary/shared-contracts";
import { memo, useState } from "react";
import { classNames } from "../../kit/class-names";
import input from "../../kit/input.module.css";
import styles from "./scene-select.module.css";

interface SceneSelectProps {
  value: string;
  onValueChange: (sceneId: string) => void;
  scenes: readonly SceneNode[];
  /** The scene that cannot be chosen. */
  exceptId: string;
  placeholder: string;
  "aria-label": string;
}

/** One of all scenes of the work. These can be ten thousand, which only the browser's own list opens at once. */
export function SceneSelect({ value, onValueChange, scenes, exceptId, placeholder, ...named }: SceneSelectProps) {
  const [isWanted, setIsWanted] = useState(false);
  const want = () => setIsWanted(true);
  return (
    <select
      {...named}
      data-kit="input"
      className={classNames(input.input, styles.select)}
      value={value}
      onChange={(event) => onValueChange(event.target.value)}
      onPointerEnter={want}
      onFocus={want}
      onKeyDown={(event) => {
        // Escape closes the list, and the popover only after that.
        if (event.key === "Escape" && event.currentTarget.matches(":open")) event.stopPropagation();
      }}
    >
      <option value="">{placeholder}</option>
      {isWanted && <SceneOptions scenes={scenes} exceptId={exceptId} />}
    </select>
  );
}

const SceneOptions = memo(function SceneOptions({ scenes, exceptId }: Pick<SceneSelectProps, "scenes" | "exceptId">) {
  return scenes.map(
    ({ id, title }) =>
      id !== exceptId && (
        <option key={id} value={id}>
          {title || id}
        </option>
      ),
  );
});

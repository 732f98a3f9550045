import type { IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";

interface ToolButtonProps {
  icon: IconName;
  label: string;
  /** The tool in the author's hand; left out for a button that is no tool. */
  active?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

export function ToolButton({ icon, label, active, disabled, onClick }: ToolButtonProps) {
  return <IconButton large icon={icon} label={label} aria-pressed={active} disabled={disabled} onClick={onClick} />;
}

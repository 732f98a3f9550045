import type { ReactNode } from "react";
import { TextArea } from "../../kit/text-area";
import styles from "./passage-wish.module.css";

interface PassageWishProps {
  title: string;
  hint?: string;
  passage: string;
  instruction: string;
  onInstructionChange: (instruction: string) => void;
  placeholder: string;
  disabled: boolean;
  /** The next keys are for the instruction, and not for the selected passage. */
  takesKeys?: boolean;
  /** What went wrong, and the buttons. */
  children: ReactNode;
}

/** The selected passage, and what the author wants of it. */
export function PassageWish(props: PassageWishProps) {
  const { title, hint, passage, instruction, onInstructionChange, placeholder, disabled, takesKeys, children } = props;
  return (
    <section className={styles.wish} aria-label={title}>
      <header>
        <h3>{title}</h3>
        {hint && <small>{hint}</small>}
      </header>
      <pre>{passage}</pre>
      <TextArea
        rows={3}
        autoFocus={takesKeys}
        aria-label={title}
        value={instruction}
        onValueChange={onInstructionChange}
        placeholder={placeholder}
        disabled={disabled}
      />
      {children}
    </section>
  );
}

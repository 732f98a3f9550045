import type { CreativeFieldKey } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { useAppStore } from "../use-app-store";
import { useLatestFlush } from "../use-latest-flush";

export type Texts<Name extends string> = Partial<Record<Name, string>>;

interface TypedTexts<Name extends string> {
  /** The one that the record belongs to. */
  field: CreativeFieldKey;
  stored: Texts<Name>;
  /** Answers what could not be written: it stays in sight, and is written once the author unlocks the field. */
  write: (texts: Texts<Name>) => Texts<Name>;
}

/**
 * Texts of a record, written in a pause of the typing. One that the author has not touched shows what is stored, and is
 * never written back: the agent may be filling it in while another is typed. The component needs a `key` for the record.
 */
export function useTypedTexts<Name extends string>({ field, stored, write }: TypedTexts<Name>) {
  const [typed, setTyped] = useState<Texts<Name>>({});
  const [unwritten, setUnwritten] = useState<Texts<Name>>({});
  const flush = useLatestFlush<Texts<Name>>((texts) => setUnwritten(write(texts)));
  const isLocked = useAppStore((state) => state.fieldMetadata[field]?.locked === true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever else is unwritten waits for a pause already
  useEffect(() => {
    if (!isLocked && Object.keys(unwritten).length > 0) flush.hold(unwritten);
  }, [isLocked]);
  return {
    textOf(name: Name): string {
      const storedText = stored[name] ?? "";
      const text = typed[name];
      // After the write it still stands as it was typed, blanks included, until somebody changes the stored one.
      const isShown = text !== undefined && (unwritten[name] !== undefined || (text.trim() && text) === storedText);
      return isShown ? text : storedText;
    },
    type(name: Name, text: string): void {
      setTyped({ ...typed, [name]: text });
      const texts = { ...unwritten, [name]: text };
      setUnwritten(texts);
      flush.hold(texts);
    },
  };
}

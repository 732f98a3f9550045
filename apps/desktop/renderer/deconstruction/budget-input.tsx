import { TextInput, type TextInputProps } from "../kit/text-input";

interface BudgetInputProps extends Pick<TextInputProps, "placeholder"> {
  value: string;
  onValueChange: (text: string) => void;
}

/** A number of tokens as it is typed. A number field would hide what it cannot read, and an empty budget means no cap. */
export const BudgetInput = ({ value, onValueChange, placeholder }: BudgetInputProps) => (
  <TextInput
    inputMode="numeric"
    autoComplete="off"
    placeholder={placeholder}
    value={value}
    onValueChange={(text) => onValueChange(text.replace(/[,，]/g, ""))}
  />
);

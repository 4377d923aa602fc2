import { FlatSelect } from '../controls/fields/flat-select';

interface BookChoiceProps {
  /** What is switched on or off for the book. */
  name: string;
  bookTitle: string;
  /** For "as everywhere", "on" and "off". */
  labels: readonly [string, string, string];
  /** Null where the book follows the general setting. */
  value: boolean | null;
  onChange(enabled: boolean | null): void;
}

const VALUES = [null, true, false];

/** Whether one book uses something that all books share. */
export const BookChoice = ({ name, bookTitle, labels, value, onChange }: BookChoiceProps) => (
  <>
    <span className="cut" title={bookTitle}>
      《{bookTitle}》：
    </span>
    <FlatSelect
      compact
      ariaLabel={`${name} 本书启用策略`}
      options={labels.map((label, index) => ({ value: String(VALUES[index]), label }))}
      value={String(value)}
      onChange={(chosen) => onChange(VALUES.find((each) => String(each) === chosen) ?? null)}
    />
  </>
);

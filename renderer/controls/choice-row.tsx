interface ChoiceRowProps<Id extends string> {
  label: string;
  options: readonly { id: Id; label: string }[];
  chosen: Id;
  onChoose: (id: Id) => void;
  disabled?: boolean;
  className?: string;
}

/** A few values side by side, of which one holds. */
export const ChoiceRow = <Id extends string>({ label, options, chosen, onChoose, ...props }: ChoiceRowProps<Id>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame.
  <div className={`segmented ${props.className ?? ''}`} role="group" aria-label={label}>
    {options.map((option) => (
      <button
        key={option.id}
        type="button"
        className="segment"
        aria-pressed={option.id === chosen}
        disabled={props.disabled}
        onClick={() => onChoose(option.id)}
      >
        {option.label}
      </button>
    ))}
  </div>
);
